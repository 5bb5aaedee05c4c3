/** Every piece of the interface on one page, in any theme, size, direction and language: `npm run dev`, then /gallery. */
import { languages } from '../../src/base/languages/index.ts'
import { plugScreens, toast, uiConfirm, uiPrompt } from '../../src/base/screens.ts'
import { useLanguage } from '../../src/base/text.ts'
import { icons, type IconName } from '../../src/kit/icons.ts'
import { closeModal, el, iconNode, make, openModal, screens, showListMenu } from '../../src/kit/index.view.ts'

plugScreens(screens)
const wanted = new URLSearchParams(location.search)
const theme = wanted.get('theme') ?? 'default'
document.documentElement.className = theme === 'dark' ? '' : `theme-${theme}`
document.documentElement.dataset.chatbg = wanted.get('bg') ?? 'relay-mesh'
document.documentElement.dir = wanted.get('dir') ?? ''
const language = wanted.get('lang') ?? 'ru'
useLanguage(language, languages[language])
const factor = Number(wanted.get('fs') ?? 1)
document.documentElement.style.setProperty('--fs', String(factor))
document.documentElement.classList.toggle('fs-l', factor >= 1.3)
document.documentElement.classList.toggle('fs-xl', factor >= 1.6)

for (const name of Object.keys(icons) as IconName[]) el('g-icons')!.append(iconNode(name))

const faces = ['#3b6ea5', '#8a5a9e', '#b0603a', '#2f7d6b']
const people = [
  ['АК', 'Анна Ковалёва', 'Возьми зонт.', '18:03', '', 'online'],
  ['МВ', 'Максимилиан Вознесенский-Преображенский', 'Документы отправил, посмотри, пожалуйста, до вечера', '17:40', '3', 'away'],
  ['ش', 'شيرين', 'نلتقي غدًا عند المحطة', 'вчера', '128', 'dnd'],
  ['J', 'Jo', 'ok', 'пн', '', ''],
] as const
people.forEach(([initials, name, last, time, unread, presence], at) => {
  const row = make('button', 'row')
  const face = make('span', 'avatar', initials)
  face.style.setProperty('--face', faces[at]!)
  if (presence) face.append(make('span', `presence ${presence}`))
  const words = make('span', 'words')
  for (const text of [name, last]) {
    const line = make('span', 'clip')
    line.append(make('bdi', '', text))
    words.append(line)
  }
  const end = make('span', 'value small', time)
  row.append(face, words, end, make('span', 'badge', unread))
  el('g-chats')!.append(row)
})

for (const close of document.querySelectorAll('[data-close]')) close.addEventListener('click', () => closeModal('g-sheet'))
const open: Record<string, () => void> = {
  sheet: () => openModal('g-sheet'),
  dialog: () => void uiConfirm('Удалить переписку с Анной?\nЭто нельзя отменить.', { ok: 'Удалить', danger: true }),
  prompt: () => void uiPrompt('Как назвать ссылку?', { value: 'Работа' }),
  menu: () => showListMenu(40, 120, [
    ['Ответить', () => {}, { icon: 'reply' }],
    ['Копировать', () => {}, { icon: 'copy' }],
    ['Переслать', () => {}, { icon: 'forward' }],
    ['Исчезающие сообщения', () => {}, { sub: true }],
    ['Удалить', () => {}, { icon: 'bin', danger: true }],
  ]),
  create: () => showListMenu(40, 120, [
    ['Контакт', () => {}, { icon: 'person-add', desc: 'По адресу, ссылке или коду' }],
    ['Группа', () => {}, { icon: 'people', desc: 'До 100 участников' }],
  ]),
  toast: () => toast('Адрес скопирован'),
  long: () => toast('Сообщение не ушло: нет связи с серверами. Оно отправится само, как только соединение вернётся.'),
}
open[wanted.get('open') ?? '']?.()
const named = wanted.get('names')
const paid = wanted.get('wallet')
if (paid) void import('./wallet.ts').then(({ showWallet }) => showWallet(paid))
if (named) void import('./names.ts').then(({ showNames }) => showNames(named))

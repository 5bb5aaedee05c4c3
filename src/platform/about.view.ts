import { closeModal, el, make, showText } from '../kit/index.view.ts'

/** One more way on from the sheet about the client, which makes room for it. The newest stands right below the versions. */
export function leadFromAbout(id: string, words: string, go: () => unknown): HTMLButtonElement {
  const button = make('button', 'btn')
  button.type = 'button'
  button.id = id
  showText(button, words)
  button.addEventListener('click', () => {
    closeModal('mAbout')
    go()
  })
  el('verSect')?.after(button)
  return button
}

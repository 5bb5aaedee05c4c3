/** What happens on the day, in its order. Each scene ends when everybody saw what they had to see. */
import { sleep } from '../../src/base/time.ts'
import { exportAccount, importAccount } from '../../test/account-file.ts'
import { mp4, webm } from '../../test/films.ts'
import { addressOf, photo, photoOfCode, readCode, setPassword, unlock } from '../../test/steps.ts'
import { PHONE } from '../../test/world.ts'
import type { Friend } from './friend.ts'
import type { Town } from './town.ts'

/**
 * A scene gets nothing but the town. Whom it brings in stays in `town.people`, where later scenes
 * find them.
 */
type Scene = (town: Town) => Promise<void>

const FAMILY = 'Family'
const NEWS = 'Harbour News'
/**
 * Serves twice: David locks his page with it, and Gustav's account is copied and brought back
 * under it.
 */
const PASSWORD = 'Eleven-Lanterns-5'

/** Ends when all have ended, also those who go on while another one fails. */
async function together<T extends readonly unknown[]>(all: T): Promise<{ -readonly [At in keyof T]: Awaited<T[At]> }> {
  // `allSettled` never rejects, so a failure is held back until the slowest has ended and nobody
  // still clicks when the next step begins. `Promise.all` then finds everything settled: it gives
  // the results in the order of the list, or throws.
  await Promise.allSettled(all)
  return Promise.all(all)
}

/** Each of the others reads it. */
async function tellAll(by: Friend, circle: string, sentence: string, others: readonly Friend[]): Promise<void> {
  // The readers wait for what `say` gave back, not for `sentence`. With nobody in `others` this
  // ends once it is said. The speaker must not be among them.
  const text = await by.say(circle, sentence)
  await together(others.map((one) => one.read(circle, text)))
}

async function chatter(one: Friend, other: Friend, question: string, answer: string): Promise<void> {
  // The inner `say` ends before `read` is called, and the answer is not begun until the question
  // was read. So two chatters may run side by side if they share no person.
  await other.read(one.name, await one.say(other.name, question))
  await one.read(other.name, await other.say(one.name, answer))
}

/** The first has the other's address already. */
async function greet(one: Friend, other: Friend): Promise<void> {
  // The first message is met with `welcome` instead of `read`, since the other side has not added
  // the sender. The answer is an ordinary one.
  await other.welcome(one.name, await one.say(other.name, `Hello, this is ${one.name}`))
  await one.read(other.name, await other.say(one.name, `Hello ${one.name}`))
}

/**
 * The order matters: groups, taken names, passwords and people of one scene are used by those
 * after it. Anna's name, for example, has to be taken before Hans can add her by it.
 */
export const scenes: Record<string, Scene> = {
  async 'They meet: by address, by a photographed code, by a link'(town) {
    const { near, far } = town.sites
    // The names on the left go by position, so they must stand in the order of the calls.
    const [Anna, Bert, Clara, David, Frida, Gustav] = await together([
      town.friend('Anna', near, { size: PHONE }), town.friend('Bert', near, { language: 'en' }),
      town.friend('Clara', far, { size: PHONE, language: 'en' }), town.friend('David', far),
      town.friend('Frida', far, { language: 'en' }), town.friend('Gustav', far, { size: PHONE }),
    ])
    // The code is drawn on a canvas; a photo taken earlier could show none.
    await Clara.page.waitForSelector('#mProfile.show canvas')
    const code = await photoOfCode(Clara.page)
    // All six are asked and waited for, but two addresses are kept: Anna's at index 0 and Gustav's
    // at index 5.
    const [annas, , , , , gustavs] = await together([Anna, Bert, Clara, David, Frida, Gustav].map(({ page }) => addressOf(page))) as string[]
    // Three pairs without a common person, so no page is worked by two hands at once.
    await together([
      Bert.add('Anna', annas!).then(() => greet(Bert, Anna)),
      Frida.add('Gustav', gustavs!).then(() => greet(Frida, Gustav)),
      (async () => {
        await David.beginToAdd()
        await readCode(David.page, code)
        await David.page.click('#addOk')
        await David.callOpenChat('Clara')
        await greet(David, Clara)
      })(),
    ])

    const link = new URL(await Anna.inviteByLink())
    // Path and hash of the link are kept and its origin is dropped: Emma opens it on the site that
    // she is given here.
    const Emma = await town.friend('Emma', near, { size: PHONE, path: link.pathname + link.hash })
    await Emma.acceptInvitation()
    // The chat has to be called Anna before they greet, because `greet` finds chats by the
    // friends' names.
    await Emma.page.fill('#waName', 'Anna')
    await Emma.page.press('#waName', 'Enter')
    await greet(Emma, Anna)

    // Their relays know each other, and they have none in common.
    await Clara.add('Anna', annas!)
    await together([greet(Clara, Anna), (async () => {
      await David.add('Gustav', gustavs!)
      await greet(David, Gustav)
    })()])
  },

  async 'Two take a name, and one pays for a short one'(town) {
    const { Anna, Clara, Emma } = town.people
    // Emma's voucher is cashed before she asks for the short name; the other two do not wait for
    // her. Hans and Ines look for these three names later.
    await together([
      Anna.takeName('anna-at-sea'),
      Clara.takeName('clara-reads'),
      Emma.cash(town.vouchers[0]!).then(() => Emma.takeName('emma', true)),
    ])
  },

  async 'They send photos, films, voices and papers'(town) {
    const { Anna, Bert, Clara, David } = town.people
    await together([
      (async () => {
        await chatter(Anna, Bert, 'Do you have the photo?', 'Here it is')
        await Bert.send('Anna', await photo(Bert.page, 'beach.jpg', 'teal', 640))
        await Anna.speak('Bert', 3)
        await Anna.send('Bert', mp4)
        await chatter(Bert, Anna, 'Did all come?', 'Yes')
      })(),
      (async () => {
        // The bytes come from David's chance though Clara sends them. `Town.friend` seeds it from
        // the town's seed and his first letter: seed 7 gives 7 * 1000 + 68 = 7068.
        await Clara.send('David', { name: 'plans.dat', mimeType: 'application/octet-stream', buffer: Buffer.from(David.chance.bytes(1_500_000)) })
        await David.speak('Clara', 2)
        await David.send('Clara', webm)
        await chatter(Clara, David, 'Can you read it?', 'Every line')
      })(),
    ])
  },

  async 'A family has a group, and one leaves it'(town) {
    const { Anna, Bert, Clara, Emma } = town.people
    const others = [Bert, Clara, Emma]
    await Anna.found(FAMILY, others)
    // All have to be in before the first sentence, as each of them is then expected to read it.
    await together(others.map((one) => one.join(FAMILY)))
    await tellAll(Anna, FAMILY, 'Dinner at seven?', others)
    await tellAll(Bert, FAMILY, 'I will be late', [Anna, Clara, Emma])
    await tellAll(Emma, FAMILY, 'I bring the bread', [Anna, Bert, Clara])
    await Clara.send(FAMILY, await photo(Clara.page, 'soup.jpg', 'orange', 720))
    await Bert.leave(FAMILY)
    // Bert has left, so he is waited for no more: of four members, one speaks and two read.
    await tellAll(Clara, FAMILY, 'Was that Bert?', [Anna, Emma])
    await tellAll(Anna, FAMILY, 'He is on his way', [Clara, Emma])
  },

  async 'A newspaper has its readers'(town) {
    const { Anna, David, Frida, Gustav } = town.people
    const readers = [Anna, David, Gustav]
    const link = await Frida.publish(NEWS, readers)
    // Said before anybody follows, so no reader is waited for.
    await tellAll(Frida, NEWS, 'The ferry leaves at nine', [])
    await together(readers.map((one) => one.follow(NEWS, link)))
    const pier = await Frida.post(NEWS, 'Look at the new pier', await photo(Frida.page, 'pier.jpg', 'purple', 900))
    await together(readers.map((one) => one.read(NEWS, pier)))
    await tellAll(Frida, NEWS, 'The ferry is late', readers)
  },

  async 'Two come who know nothing but a name'(town) {
    const { near, far } = town.sites
    const { Anna, Clara, Emma } = town.people
    const [Hans, Ines] = await together([town.friend('Hans', far, { language: 'de' }), town.friend('Ines', near, { language: 'es' })])
    // The addresses are thrown away; it matters that both pages had one to give before anybody is
    // added.
    await together([Hans, Ines].map(({ page }) => addressOf(page)))
    await together([
      (async () => {
        await Hans.addByName('Anna', 'anna-at-sea')
        await greet(Hans, Anna)
        await Hans.addByName('Emma', 'emma')
        await greet(Hans, Emma)
      })(),
      Ines.addByName('Clara', 'clara-reads').then(() => greet(Ines, Clara)),
    ])
  },

  async 'They call each other'(town) {
    const { Anna, Bert, Clara, David } = town.people
    // One call after the other: Anna and Clara are each in two of the three.
    await Bert.call(Anna, 6)
    await Clara.call(David, 6)
    await Clara.call(Anna, 6)
  },

  async 'One locks the door, one sits in a tunnel'(town) {
    const { Anna, Clara, David, Gustav } = town.people
    await setPassword(David.page, PASSWORD)
    David.password = PASSWORD
    await David.page.click('#railLock')
    await David.page.waitForSelector('#mUnlock', { state: 'visible' })
    await Clara.page.context().setOffline(true)
    // The second sentence is said after the first one ended, and they are read in the same order
    // below.
    const waiting = [await Gustav.say('David', 'Are you there?'), await Gustav.say('David', 'Call me')]
    const into = await Anna.say('Clara', 'Where are you?')
    // Clara is offline here, so `say` has to end without a network, or the scene would never reach
    // the line that brings her back.
    const from = await Clara.say('Anna', 'In the tunnel')
    await sleep(town.weather.below(20_000))
    await Clara.page.context().setOffline(false)
    await unlock(David.page, David.password)
    await David.page.waitForSelector('#mUnlock', { state: 'hidden' })
    for (const text of waiting) await David.read('Gustav', text)
    await together([Clara.read('Anna', into), Anna.read('Clara', from)])
    await chatter(David, Gustav, 'I was away', 'I noticed')
  },

  async 'One speaks another language, one sits in a hotel that shuts her relays out'(town) {
    const { Anna, Clara, David, Emma } = town.people
    await together([
      Clara.speakIn('tr').then(() => chatter(Clara, David, 'Does it look right?', 'Say something in it')),
      (async () => {
        await Emma.goWhere(/\/\/r[123]\./)
        await chatter(Emma, Anna, 'The hotel has a pool', 'And a network?')
        await Emma.goWhere()
        await chatter(Emma, Anna, 'Home again', 'Welcome back')
      })(),
    ])
  },

  async 'A device is lost, and its owner comes back from a copy'(town) {
    const { David, Frida } = town.people
    // Kept apart, because `town.friend` puts the new Gustav in this one's place further down.
    const old = town.people.Gustav
    await old.home()
    const copy = await exportAccount(old.page, PASSWORD)
    // The copy's password became that of the account.
    old.password = PASSWORD
    // Taken after the copy was made: `lose` marks whatever the ledger holds from this moment on,
    // here the talk about swimming, as lost to Gustav.
    const copied = Date.now()
    await chatter(David, old, 'Where do you go?', 'Swimming')
    await old.person.kill()
    town.lose(old, copied)
    // Said after `lose` went through the ledger, so it is not marked as lost, though it is younger
    // than the copy. The new device has to show it.
    const waiting = await David.say('Gustav', 'Is the water cold?')

    // `' again'` sets the new device apart from the old one, while the friend is still called
    // Gustav in chats and ledger.
    const Gustav = await town.friend('Gustav', town.sites.far, { size: PHONE }, ' again')
    await Gustav.page.waitForSelector('#mProfile.show')
    await importAccount(Gustav.page, copy, PASSWORD)
    await Gustav.page.waitForSelector('#mUnlock.show')
    // The assignment comes first and hands its value on: the new friend knows the password before
    // the page is unlocked with it.
    await unlock(Gustav.page, Gustav.password = PASSWORD)
    await Gustav.page.waitForSelector('#mUnlock', { state: 'hidden' })
    // A device that came back looks its people up by and by, and at once whom its owner writes to.
    await chatter(Gustav, David, 'My phone is in the sea', 'So it is cold')
    await Gustav.read('David', waiting)
    await chatter(Gustav, Frida, 'I have a new phone', 'You are in the news')
  },

  async 'They say good night'(town) {
    const { Anna, Bert, Clara, David, Emma, Frida, Gustav, Hans, Ines } = town.people
    // Four pairs of eight different people can talk at once. Ines has to wait for her turn,
    // because Clara is busy with David.
    await together([[Anna, Bert], [David, Clara], [Frida, Gustav], [Hans, Emma]].map(([one, other]) => chatter(one!, other!, 'Good night', 'Sleep well')))
    await chatter(Ines, Clara, 'Good night', 'Sleep well')
    await tellAll(Emma, FAMILY, 'Good night all', [Anna, Clara])
    await tellAll(Frida, NEWS, 'That was the day', [Anna, David, Gustav])
  },
}

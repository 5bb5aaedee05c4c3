/*
 * Runs the address functions and the link parser over one account that is made before the tests
 * start. The first tests fix the lengths, the stable queue ids and the way extended and legacy
 * texts turn into the current form; a table of bad texts then checks that four reading functions
 * agree on each failure. The link tests wrap the same card in links, sentences and odd spellings
 * and expect that card back. The account, its key, its label-7 card and a channel address are
 * shared by the tests, set once and not changed afterwards.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { enc, gConcat } from '../base/bytes.ts'
import { account_new, account_sign } from './accounts.ts'
import {
  account_address, account_key_to_address, account_key_to_address_legacy, addr_canon, addr_canon_contact, addr_kind,
  address_to_account, card_decode, contact_card_encode, queue_card, queue_card_ext, queue_id_for, queue_token_encode,
} from './addresses.ts'
import { writeAddress, writeLegacy } from './address-text.ts'
import { Base32 } from './base32.ts'
import { sha256 } from './binding.ts'
import { bundle_peer_pq } from './bundles.ts'
import { LABELS } from './labels.ts'
import { link_parse } from './links.ts'
import { coreInit } from './start.ts'

let account: Uint8Array
let key: Uint8Array
let card: string
let channel: string
// Vitest runs this after it has collected the tests, so the tables below hold functions instead of
// finished texts: a row that used the card directly would be built while it is still undefined.
beforeAll(async () => {
  await coreInit()
  account = account_new()
  key = account_sign(account)
  card = queue_card(account, 7n, true)
  // The 64 filled bytes take the place of key and seed, and the seven Cyrillic letters add 14
  // bytes of UTF-8. The body of 78 bytes is within the 64 to 320 that a channel may have.
  channel = writeAddress('channel', gConcat(new Uint8Array(64).fill(3), enc('Новости')))
})

/** Some symbol replaced by its neighbour. */
const damaged = (text: string) => text.slice(0, 30) + (text[30] === '7' ? '8' : '7') + text.slice(31)
/** An address as a later version would write it. */
const newer = () => {
  // 0x21 is version 2 in the high four bits and kind 1, an identity, in the low four.
  const head = gConcat(Uint8Array.of(0x21), key)
  // The checksum has to be right, because it is compared before the version: with a wrong one the
  // text would count as damaged and not as newer.
  return new Base32('0123456789ABCDEFGHJKMNPQRTUVWXYZ').encode(gConcat(head, sha256(LABELS.addressCheck, head).subarray(0, 4)))
}

test('addresses have their lengths and symbols', () => {
  // One leading byte, 32 of key and 4 of checksum are 37 bytes or 296 bits, which need 60 symbols
  // of five bits. The pattern leaves out I, L, O and S.
  expect(account_address(account)).toMatch(/^[0-9A-HJKMNP-RT-Z]{60}$/)
  expect(account_address(account)).toBe(account_key_to_address(key))
  // A contact body has 65 bytes, so 1 + 65 + 4 = 70 bytes or 560 bits fill exactly 112 symbols.
  expect(card).toMatch(/^[0-9A-HJKMNP-RT-Z]{112}$/)
  // A reader refuses more than 4096 symbols as too long, so an extended card must stay within
  // that.
  expect(queue_card_ext(account, 7n, true).length).toBeLessThan(4096)
})

test('a card names the account and the queue of its label, for ever', () => {
  const info = card_decode(card)
  expect(info).toMatchObject({
    has_sign: true, sign: key, address: account_address(account), canon: card, kind: 'contact', has_queue: true,
    queue_id: queue_id_for(account, 7n), require_pow: true, has_bundle: false, legacy: false, err: '',
  })
  // The proof-of-work bit is no input to the queue: both cards of label 7 lead to the same id and
  // token.
  expect(card_decode(queue_card(account, 7n, false))).toMatchObject({ queue_id: info.queue_id, write_token: info.write_token, require_pow: false })
  // The largest label that fits in 64 bits must still give an id of its own.
  expect(queue_id_for(account, 2n ** 64n - 1n)).not.toEqual(info.queue_id)
  expect(queue_id_for(account_new(), 7n)).not.toEqual(info.queue_id)
})

test('an extended card carries the signed base and shrinks to the plain card', () => {
  const extended = queue_card_ext(account, 7n, true)
  const info = card_decode(extended)
  expect(info).toMatchObject({ kind: 'xcontact', sign: key, has_bundle: true, has_queue: true, canon: extended })
  // The base in the card must verify against the identity key and carries no one-time key.
  expect(bundle_peer_pq(info.bundle, key)).toMatchObject({ verified: true, oneTimeId: undefined })
  // Without its bundle the extended card has the same identity, queue and flags as the plain one,
  // so the two texts are equal.
  expect(addr_canon_contact(extended)).toBe(card)
})

test('legacy texts are read in any spelling and come back in the current form', () => {
  const ident = account_key_to_address_legacy(key)
  const { queue_id, write_token } = card_decode(card)
  // Flags 1 match the card, which was made with proof of work required; with 0 the canonical text
  // would differ from it.
  const queue = queue_token_encode(queue_id, write_token, 1)
  // The six symbols of the prefix stay as they are, since the prefix is matched in capitals only.
  // Behind it small letters are accepted, o is read as 0 and l as 1.
  const spelled = 'ZELNA1' + ident.slice(6).toLowerCase().replaceAll('0', 'o').replaceAll('1', 'l')
  for (const text of [ident, spelled]) {
    expect(card_decode(text)).toMatchObject({ sign: key, canon: account_address(account), kind: 'ident', legacy: true, err: '' })
  }
  for (const text of [`${ident}#${queue}`, `${ident}~${queue}`]) {
    expect(card_decode(text)).toMatchObject({ canon: card, kind: 'contact', legacy: true, require_pow: true })
  }
  expect(addr_canon(writeLegacy('channel', gConcat(new Uint8Array(64).fill(3), enc('Новости'))))).toBe(channel)
})

// The length decides between some errors. A card cut to 90 symbols still passes the minimum of 60
// and fails at its checksum, while a short word is no address at all. The 5000 letters are too
// long and not foreign because each is a letter or digit.
test.each<[string, () => string, string]>([
  ['one symbol changed', () => damaged(card), 'damaged'],
  ['a symbol that no address has', () => 'O' + card.slice(1), 'damaged'],
  ['cut short', () => card.slice(0, 90), 'damaged'],
  ['a later version', newer, 'newer'],
  ['a channel', () => channel, 'notcontact'],
  ['a word', () => 'hello', 'notaddr'],
  ['nothing', () => '', 'notaddr'],
  ['no end', () => 'A'.repeat(5000), 'toolong'],
  ['a queue half alone', () => queue_token_encode(new Uint8Array(16), new Uint8Array(16), 0), 'notaddr'],
  ['a legacy text with one symbol changed', () => damaged(account_key_to_address_legacy(key)), 'damaged'],
])('an address text with %s is told apart', (_case, text, err) => {
  expect(card_decode(text())).toMatchObject({ has_sign: false, canon: '', kind: '', err })
  expect(() => address_to_account(text())).toThrow()
  expect(addr_canon_contact(text())).toBe('')
  // The channel is the one row with a valid address: its kind is known, though the functions for
  // people refuse it.
  expect(addr_kind(text())).toBe(err === 'notcontact' ? 'channel' : '')
})

test('encoders refuse keys of another length', () => {
  expect(() => account_key_to_address(new Uint8Array(31))).toThrow()
  expect(() => contact_card_encode(key, new Uint8Array(15), new Uint8Array(16), 0)).toThrow()
})

describe('links', () => {
  // A new object with just the fields that the tables compare.
  const parse = (text: string) => {
    const { ok, kind, canon, err, form, legacy, start, has_start, zone, label, sub, path } = link_parse(text)
    return { ok, kind, canon, err, form, legacy, start, has_start, zone, label, sub, path }
  }

  // The expected form tells what surrounded the address: bare for nothing but spacing and hyphens,
  // app or mirror for a clean link, text as soon as other words or parameters are around it. A
  // start parameter leaves a link clean; a tracker behind the address does not.
  test.each<[string, () => string, object]>([
    ['bare', () => ` ${card}\n`, { form: 'bare' }],
    ['bare, in groups', () => card.replace(/.{4}/g, '$& '), { form: 'bare' }],
    ['bare, with hyphens over two lines', () => card.replace(/.{8}/g, '$&-').replace('-', '\n'), { form: 'bare' }],
    ['in small letters', () => card.toLowerCase(), { form: 'bare' }],
    ['typed from paper', () => card.toLowerCase().replace(/[015]/g, (digit) => ({ 0: 'o', 1: 'l', 5: 's' })[digit]!), { form: 'bare' }],
    ['an app link', () => `zelna://${card}`, { form: 'app' }],
    ['an app link with a slash behind it', () => `zelna://${card}/`, { form: 'app' }],
    ['a web link', () => `https://any.example:8443/add#${card}`, { form: 'mirror' }],
    ['a web link with a slash and a tracker', () => `http://any.example/add/?from=mail#${card}`, { form: 'mirror' }],
    ['a link with a start parameter', () => `zelna://${card}?start=ref_7-a`, { form: 'app', has_start: true, start: 'ref_7-a' }],
    ['a link with an empty one', () => `https://x.example/add#${card}?start`, { form: 'mirror', has_start: true, start: '' }],
    ['inside a sentence', () => `Мой адрес: ${card}, пиши!`, { form: 'text' }],
    ['a link inside a sentence, twice', () => `Add me (https://x.example/add#${card}) or zelna://${card}.`, { form: 'text' }],
    ['a link with words behind it', () => `https://x.example/add#${card} — это я`, { form: 'text' }],
    ['a link with a start parameter and a line behind it', () => `zelna://${card}?start=a\nWrite to me`, { form: 'text' }],
    ['a link to which somebody added a tracker', () => `https://x.example/add#${card}&clid=abc`, { form: 'text' }],
    ['a link inside that of a mail program', () => `https://safe.example/?url=${encodeURIComponent(`https://x.example/add#${card}`)}&data=05`, { form: 'text' }],
    ['a link with the end of a sentence', () => `https://x.example/add#${card}).`, { form: 'text' }],
  ])('an address is found: %s', (_case, text, more) => {
    // The row is spread last, so it can override a default such as has_start.
    expect(parse(text())).toMatchObject({ ok: true, kind: 'contact', canon: card, err: '', legacy: false, has_start: false, ...more })
  })

  // Form and canon are left out, so they are compared only in rows that give them.
  const name = (zone: string, label: string, more = {}) => ({ ok: true, kind: 'name', zone, label, sub: '', path: '', ...more })
  // The long label has 62 letters besides its hyphen, more than the 60 symbols of the shortest
  // address, and must still be read as a name. U+212A is the Kelvin sign, which lower-cases to a
  // plain k, so a check made after lower-casing would miss it.
  test.each<[string, object]>([
    ['Alice', { ...name('nick', 'alice'), canon: '@alice', form: 'bare' }],
    ['@alice-2', { ...name('nick', 'alice-2'), canon: '@alice-2', form: 'bare' }],
    ['zelna://alice', { ...name('nick', 'alice'), canon: '@alice', form: 'app' }],
    ['alice.zelna', { ...name('zelna', 'alice'), canon: 'alice.zelna' }],
    ['Shop.Alice.app/menu/', { ...name('app', 'alice', { sub: 'shop', path: '/menu/' }), canon: 'shop.alice.app' }],
    [`${'a'.repeat(30)}-${'b'.repeat(32)}`, name('nick', `${'a'.repeat(30)}-${'b'.repeat(32)}`)],
    ['@alice/menu', { ok: false, err: 'bad' }],
    ['.zelna', { ok: false, err: 'bad' }],
    ['a.b.alice.zelna', { ok: false, err: 'bad' }],
    ['alice.example', { ok: false, err: 'bad' }],
    ['alice.nick', { ok: false, err: 'bad' }],
    ['@-alice', { ok: false, err: 'bad' }],
    ['al--ice', { ok: false, err: 'bad' }],
    ['a'.repeat(56), { ok: false }],
    ['@алиса', { ok: false, err: 'latinonly' }],
    ['аlice', { ok: false, err: 'latinonly' }],
    ['ali\u212Ae', { ok: false, err: 'latinonly' }],
    ['https://example.com/', { ok: false, err: 'bad' }],
    ['zelna://alice?next=1', { ok: false, err: 'bad' }],
    ['Let us meet tomorrow at seven near the old bridge over the river and then walk', { ok: false, err: 'bad' }],
    ['', { ok: false, err: 'bad' }],
  ])('a name or no name: %s', (text, expected) => {
    expect(parse(text)).toMatchObject(expected)
  })

  test('what cannot be used says why', () => {
    // A damaged address must be reported as such, in a link or a sentence, and not as a text
    // without any address.
    expect(parse(`zelna://${damaged(card)}`)).toMatchObject({ ok: false, err: 'damaged', canon: '' })
    expect(parse(`Это я: ${damaged(card)}`)).toMatchObject({ ok: false, err: 'damaged' })
    expect(parse(newer())).toMatchObject({ ok: false, err: 'newer' })
    expect(parse('x'.repeat(9000))).toMatchObject({ ok: false, err: 'toolong' })
    // The same kind of card is refused inside a link and accepted bare, as the next line shows.
    expect(parse(`zelna://${queue_card_ext(account, 0n, true)}`)).toMatchObject({ ok: false, err: 'ext' })
    expect(parse(queue_card_ext(account, 0n, true))).toMatchObject({ ok: true, kind: 'xcontact', form: 'bare' })
    // Two different addresses leave no single answer. The same card twice, as in the table above,
    // is accepted.
    expect(parse(`${card} ${queue_card(account, 8n, false)}`)).toMatchObject({ ok: false, err: 'bad' })
  })

  test('a text made to be slow to read is read as fast as any other', () => {
    const times = Array.from({ length: 5 }, () => {
      const start = performance.now()
      // A search that starts again at each dot and runs to the end would take about 8000 × 8000 /
      // 2, or 32 million, steps.
      expect(parse(`see zelna://${'.'.repeat(8000)}x`)).toMatchObject({ ok: false })
      return performance.now() - start
    })
    // The fastest of five runs counts, so one pause of the machine does not fail the test.
    expect(Math.min(...times)).toBeLessThan(20)
  })

  test('a legacy address with its queue is one address, in a link too', () => {
    const { queue_id, write_token } = card_decode(card)
    // The "~" joins two legacy parts, each with its own prefix and checksum, and the parser must
    // not cut the text there.
    const legacy = `${account_key_to_address_legacy(key)}~${queue_token_encode(queue_id, write_token, 1)}`
    for (const text of [legacy, `https://x.example/add#${legacy}`, `Вот: ${legacy}`]) {
      expect(parse(text)).toMatchObject({ ok: true, kind: 'contact', canon: card, legacy: true })
    }
  })
})

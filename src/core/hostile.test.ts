/*
 * Feeds random bytes and damaged copies of genuine input to the readers of the core and checks how
 * they fail. `readers` builds one genuine input for each reader from two people who already share
 * sessions, and sorts the readers into those that must return for whatever they get and those that
 * may raise. The test then calls each reader a hundred times, frees what it returns, and bounds
 * the time of each call. The count of live objects, taken after the inputs are built and again at
 * the end, shows whether a call left anything behind. `coreInit` has to complete before `readers`
 * runs.
 */
import { beforeAll, expect, test } from 'vitest'
import { damaged, seeded } from '../../test/seeded.ts'
import { enc } from '../base/bytes.ts'
import {
  decodeBundle, decodeRequest, encodeResponse, envelopeId, placeOf, readDigest, readEnvV2, type MailRequest, type RequestOf,
} from '../wire/index.ts'
import * as core from './index.ts'
import { acquainted, env2Of, envelopeOf, initiate, NOTHING, NOW, person, write } from './people.fixture.ts'

/** Bytes of relays, peers and strangers, damaged in every way, at everything in the core that reads them. */

type Reader = [name: string, genuine: Uint8Array, read: (bytes: Uint8Array) => unknown]

/**
 * Builds the inputs once; the closures it returns share the same accounts, sessions and file
 * objects in all rounds. A genuine input matters because damage to it gets past the first length
 * and kind checks, where random bytes would mostly stop.
 */
function readers(): { total: Reader[]; raising: Reader[] } {
  // This setting belongs to the core as a whole, not to a session, so it is made before anything
  // below is written.
  core.set_delivery_v2(true)
  const [a, b] = acquainted()
  const text = new Uint8Array(128)
  const file = new Uint8Array(32)
  // A new person writes to b here, because `env_peek` and `env_accept` read first contacts, while
  // the frame from a below belongs to a session that both sides already hold.
  const initial = initiate(person(), b, text)
  const frame = write(a, text)
  const envelope = envelopeOf(frame.request)
  const env2 = env2Of(frame.request)
  const bundle = core.account_bundle(a.account)
  const served = decodeBundle(bundle)
  const info = encodeResponse({ kind: 'BundleInfo', base: served, pool: 1, sequence: 0, queued: [served.oneTime!] })
  // Two envelopes give the list an inner boundary for damage to fall on, which a single one would
  // not have.
  const fetched = encodeResponse({ kind: 'Mail', mail: { kind: 'Fetched', keepDays: 30, left: false, envelopes: [env2, env2] } })
  const envelopes = encodeResponse({
    kind: 'Envelopes', envelopes: [envelope], deferred: Uint8Array.of(2), held: Uint8Array.of(3),
    piece: { slot: 1, index: 0, of: 2, tag: new Uint8Array(8), bytes: text },
  })
  const version = encodeResponse({ kind: 'Version', capabilities: 65n, version: { major: 1, minor: 0, patch: 0 } })
  const acks = new core.Mail2Acks()
  // The receipt is made by b, the receiver of the envelope that a wrote. With one entry pushed,
  // the exported bytes have a body to damage and not just an empty list.
  acks.push(core.mail2_receipt(b.account, env2), 'a', NOW)
  const holds = new core.Mail2Holds()
  holds.add(new Uint8Array(16), 'a', NOW)
  const card = core.queue_card(a.account, 0n, true)

  const channel = core.feed_create('News')
  const post = new core.FeedPostBuilder()
  post.setText('text')
  // The readers take the bare item, so it is taken back out of the deposit request that `finish`
  // gives.
  const { item } = decodeRequest(post.finish(channel.secret, NOW).request) as RequestOf<'DepositFeed'>
  const { feedSeed } = core.feed_card_decode(channel.card)
  const sent = core.file2_new(4, file)
  const chunk = env2Of(sent.chunk(0, text.subarray(0, 4), NOW))
  const inn = new core.File2In(sent.link(false))
  const place = new Uint8Array(18)
  // A Read answer carries the digest of its question, so the request is decoded to compute that
  // digest. The file index, page arguments and `place` must stay the same here, in the answer
  // below and in the reader's closure.
  const asked = decodeRequest(inn.request(0, file, 1, place)) as RequestOf<'Mail'>
  const pieces = encodeResponse({ kind: 'Mail', mail: {
    kind: 'Read', asked: readDigest(asked.mail as Extract<MailRequest, { kind: 'Read' }>, core.sha256), keepDays: 9, surge: 0, more: false,
    next: placeOf(readEnvV2(chunk).day, envelopeId(chunk, core.sha256)), places: [], envelopes: [chunk],
  } })
  // Reads the undamaged answer once. Errors are allowed in the raising list, so a wrongly built
  // answer would otherwise go unnoticed there, failing in every round for a reason unrelated to
  // the damage.
  inn.answer(0, pieces, 1, place).free()
  const offer = core.call_offer_create(a.account, a.session, NOW, new Uint8Array(8))
  // This decoding gives one character for each byte and never fails, so damaged bytes reach the
  // text readers as they are; UTF-8 would turn invalid sequences into replacement characters.
  const asText = (read: (text: string) => unknown) => (bytes: Uint8Array) => read(new TextDecoder('latin1').decode(bytes))

  // A reader belongs in `total` only if it answers bad input with a value, such as false or an
  // empty form. One that reports bad input by an error goes into `raising`.
  return {
    total: [
      ['addr_kind', enc(card), asText(core.addr_kind)],
      ['addr_canon', enc(core.queue_card_ext(a.account, 0n, true)), asText(core.addr_canon)],
      ['addr_canon_contact', enc(card), asText(core.addr_canon_contact)],
      ['card_decode', enc(core.account_key_to_address_legacy(a.sign)), asText(core.card_decode)],
      ['link_parse', enc(`see https://x.example/add#${card}?start=1, or zelna://a.b.app/`), asText(core.link_parse)],
      ['bundle_peer_pq', bundle, (bytes) => core.bundle_peer_pq(bytes, a.sign)],
      ['peer_bundle_info', info, (bytes) => core.peer_bundle_info(bytes, a.sign)],
      ['group_verify', new Uint8Array(64), (bytes) => core.group_verify(a.sign, text, bytes)],
      ['resp_is_ok', envelopes, core.resp_is_ok],
      ['resp_error', encodeResponse({ kind: 'Error', text: 'busy' }), core.resp_error],
      ['resp_count', encodeResponse({ kind: 'Count', count: 9 }), core.resp_count],
      ['resp_version', version, core.resp_version],
      ['resp_release_manifest', encodeResponse({ kind: 'ReleaseManifest', manifest: { json: text, signature: text } }), core.resp_release_manifest],
      ['resp_release_chunk', encodeResponse({ kind: 'ReleaseChunk', file, index: 0, data: text }), (bytes) => core.resp_release_chunk(bytes, file, 0)],
      ['mail2_answer', fetched, core.mail2_answer],
      ['mail2_fetch', fetched, core.mail2_fetch],
      ['env_counter_in_window', envelope, (bytes) => core.env_counter_in_window(b.session, a.sign, b.sign, 0, 4, bytes)],
      ['feed_card_decode', enc(channel.card), asText(core.feed_card_decode)],
      ['feed_post_decode', core.feed_item_open(channel.feedSignPub, feedSeed, item), core.feed_post_decode],
      ['feed_item_verify_ok', item, (bytes) => core.feed_item_verify_ok(channel.feedSignPub, bytes)],
      ['env_counter_in_window_v2', envelope, (bytes) => core.env_counter_in_window_v2(b.session, a.sign, b.sign, 0, 4, bytes)],
    ],
    raising: [
      ['account_sign', a.account, core.account_sign],
      ['bundle_info_check', info, (bytes) => core.bundle_info_check(a.account, bytes)],
      ['resp_bundle', encodeResponse({ kind: 'Bundle', bundle: served }), core.resp_bundle],
      ['resp_envelopes', envelopes, core.resp_envelopes],
      ['env_id', envelope, core.env_id],
      ['env_peek', envelopeOf(initial.request), (bytes) => core.env_peek(b.account, bytes)],
      ['env_accept', envelopeOf(initial.request), (bytes) => core.env_accept(b.account, bytes)],
      ['env_message', envelope, (bytes) => core.env_message(b.account, bytes)],
      ['session_decrypt', core.env_message(b.account, envelope).message, (bytes) => core.session_decrypt(b.session, bytes)],
      ['session_sid', b.session, core.session_sid],
      ['reseal_initial', initial.inner, (bytes) =>
        core.reseal_initial(bytes, a.peer!.dh, NOTHING, 0, new Uint8Array(16), new Uint8Array(16), false)],
      ['mail2_receipt', env2, (bytes) => core.mail2_receipt(b.account, bytes)],
      ['mail2_frame_req', frame.kit2, (bytes) => core.mail2_frame_req(bytes, NOTHING, NOTHING, 0, 0, NOW, true)],
      ['Mail2Acks.restore', acks.export(), (bytes) => core.Mail2Acks.restore(bytes, NOW)],
      ['Mail2Holds.restore', holds.export(), (bytes) => core.Mail2Holds.restore(bytes)],
      ['verify_relay_list', text, core.verify_relay_list],
      ['open_local', core.seal_local(file, text), (bytes) => core.open_local(file, bytes)],
      ['feed_item_open', item, (bytes) => core.feed_item_open(channel.feedSignPub, feedSeed, bytes)],
      ['feed_card', channel.secret, core.feed_card],
      ['feed_blob_ref_parse', enc('0:3:100000'), asText(core.feed_blob_ref_parse)],
      ['file_blob_ref_parse', enc('0:3:100000'), asText(core.file_blob_ref_parse)],
      ['File2Out.restore', sent.export(), core.File2Out.restore],
      ['File2In', sent.link(false), (bytes) => new core.File2In(bytes)],
      ['File2In.open', chunk, (bytes) => inn.open(bytes)],
      ['File2In.answer', pieces, (bytes) => inn.answer(0, bytes, 1, place)],
      ['call_offer_accept', offer.offer_body, (bytes) => {
        // An accepted offer also opens a handle, which the loop knows nothing of, since it only
        // calls `free`. Closing it here keeps the final count of live objects even.
        const keys = core.call_offer_accept(b.account, b.session, bytes, NOTHING)
        core.call_close(keys.handle)
        return keys
      }],
      ['watch_set', core.watch_decoys(3, file), (bytes) => core.watch_set(bytes, 1)],
    ],
  }
}

beforeAll(() => core.coreInit())

test('hostile bytes give an empty form or an error, soon, and leave nothing behind', () => seeded((chance) => {
  const { total, raising } = readers()
  // Counted after `readers`, so objects that the inputs themselves keep alive are on both sides of
  // the comparison.
  const before = core.liveObjects()
  for (const [name, genuine, read] of [...total, ...raising]) {
    for (let i = 0; i < 100; i++) {
      // Rounds 0, 10, 20 and so on up to 90 take random bytes with a length drawn below 300; the
      // other ninety damage the genuine input.
      const bytes = i % 10 ? damaged(genuine, chance) : chance.bytes(chance.below(300))
      const start = performance.now()
      try {
        const got = read(bytes) as { free?(): void } | undefined
        // Results may be booleans, texts, byte arrays or undefined, so `free` is looked for at run
        // time. It runs inside the `try`, so an error while freeing counts against the reader as
        // well.
        if (typeof got?.free === 'function') got.free()
      } catch (error) {
        // The list is found again by name, so a name must not occur in both lists. The original
        // error travels along as the cause.
        if (total.some(([never]) => never === name)) throw new Error(`${name} never raises`, { cause: error })
        expect(error, name).toBeInstanceOf(Error)
      }
      // Checked after a result and after an allowed error alike, for one call at a time. It
      // catches a damaged length or count that sends a reader into a long loop.
      expect(performance.now() - start, `${name} took its time`).toBeLessThan(500)
    }
  }
  // Covers the failing calls too: what a reader had created before it raised must have been
  // released by the reader itself, as the loop never got hold of it.
  expect(core.liveObjects()).toEqual(before)
}))

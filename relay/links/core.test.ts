/** Channels and calls as the core makes them, over two linked relays: each person knows one of them. */
import { afterEach, expect, test } from 'vitest'
import { gConcat } from '../../src/base/bytes.ts'
import { sleep } from '../../src/base/time.ts'
import {
  account_bundle, account_new, account_sign, call_conduit, call_frame_req, call_offer_accept, call_offer_create, call_offer_finalize,
  call_recv_key, call_send_rekey, coreInit, env_accept, feed_blob_ref_parse, feed_blob_seal, feed_card_decode, feed_create, feed_item_hash_of,
  feed_item_index, feed_item_open, feed_item_prev, feed_open_blob_chunk, feed_post_decode, feed_verify_head_ok, FeedPostBuilder,
  my_queue_id, randomBytes, req_fetch_feed, resp_conduit, resp_error, resp_feed_items, resp_is_ok, send_initiate_queue,
} from '../../src/core/index.ts'
import { decodeRequest, encodeResponse, relayId, type RequestOf } from '../../src/wire/index.ts'
import { Caller, dial, keyOf } from '../caller.ts'
import { startRelay, type Relay } from '../index.ts'

const relays: Relay[] = []
afterEach(async () => {
  await Promise.all(relays.splice(0).map((relay) => relay.stop()))
})

async function person(relay: Relay) {
  const caller = await Caller.connect(dial(relay.line), keyOf(relay.line))
  const pushes: Uint8Array[] = []
  caller.onPush = (push) => pushes.push(encodeResponse(push))
  await caller.ask({ kind: 'Hello', anonymous: true })
  return {
    ask: async (request: Uint8Array) => encodeResponse(await caller.ask(request)),
    says: (request: Uint8Array) => caller.send(caller.nextId++, request),
    hears: async () => {
      await until(async () => pushes.length > 0)
      return resp_conduit(pushes.shift()!)
    },
  }
}
async function until(isSo: () => Promise<boolean>): Promise<void> {
  while (!await isSo()) await sleep(20)
}

async function twoRelays(): Promise<[Relay, Relay]> {
  await coreInit()
  const [here, there] = [await startRelay(), await startRelay()]
  relays.push(here, there)
  for (const relay of relays) await relay.link(relays.map(({ line }) => line))
  return [here, there]
}

test('a channel with a picture, written at one relay, is read and believed at the other', async () => {
  const [here, there] = await twoRelays()
  const [owner, reader] = [await person(here), await person(there)]
  const channel = feed_create('News')
  const [picture, key] = [randomBytes(100_000), randomBytes(32)]
  const blob = feed_blob_seal(channel.secret, key, picture)
  const post = new FeedPostBuilder()
  post.setText('Look')
  post.addMedia(0, 'image/webp', 'a.webp', picture.length, key, blob.refStr, new Uint8Array(0))
  const now = Date.now()
  const posted = post.finish(blob.secret, now)
  for (const request of [...[0, 1, 2].map((i) => blob.request(i)!), posted.request]) expect(resp_error(await owner.ask(request))).toBeUndefined()

  const { feedId, feedSignPub, feedSeed } = feed_card_decode(channel.card)
  const page = async (since: number) => resp_feed_items(await reader.ask(req_fetch_feed(feedId, since, 64)))
  await until(async () => (await page(3)).len === 1)
  const items: Uint8Array[] = []
  while (items.length < 4) items.push((await page(items.length)).get(0)!)
  expect(items.map(feed_item_index)).toEqual([0, 1, 2, 3])
  for (const [i, item] of items.slice(1).entries()) expect(feed_item_prev(item)).toEqual(feed_item_hash_of(feedSignPub, items[i]!))

  const read = feed_post_decode(feed_item_open(feedSignPub, feedSeed, items[3]!))
  const { start, count } = feed_blob_ref_parse(read.mediaRef(0))
  const chunks = items.slice(start, start + count).map((item) => feed_open_blob_chunk(feedSignPub, read.mediaKey(0), item))
  expect([read.text, gConcat(...chunks)]).toEqual(['Look', picture])

  const { hasHead, headIndex, headTs, headSig } = resp_feed_items(await owner.ask(req_fetch_feed(feedId, 4, 1)))
  expect([hasHead, headIndex, feed_verify_head_ok(feedSignPub, Number(headIndex), Number(headTs), headSig)]).toEqual([true, 3n, true])
})

test('two people agree on a call and hear each other, each at a relay of their own', async () => {
  const [here, there] = await twoRelays()
  const [ann, ben] = [account_new(), account_new()]
  const first = send_initiate_queue(ann, account_sign(ben), account_bundle(ben), my_queue_id(ben, 0n), new Uint8Array(16), false, new Uint8Array(128))
  const met = env_accept(ben, (decodeRequest(first.request) as RequestOf<'DepositQueue'>).envelope)

  const start = Date.now()
  const ids = gConcat(relayId(keyOf(here.line)), relayId(keyOf(there.line)))
  const offer = call_offer_create(ann, first.session, start, ids)
  const callee = call_offer_accept(met.account, met.session, offer.offer_body, ids)
  const caller = call_offer_finalize(offer.handle, first.session, callee.accept_body)
  expect(caller.conduit_id).toEqual(callee.conduit_id)
  const later = call_send_rekey(caller.handle, start + 5 * 60_000)
  const heard = call_recv_key(callee.handle, 5)
  expect([later.epoch, later.k_send, later.salt4_send, later.dir_send]).toEqual([5, heard.k_recv, heard.salt4_recv, heard.dir_recv])

  const [annAt, benAt] = [await person(here), await person(there)]
  const bridge = (attach: Uint8Array, to: Relay) => gConcat(Uint8Array.of(29), attach.subarray(1), relayId(keyOf(to.line)))
  const [creator, joiner] = [bridge(call_conduit(caller.handle, true), there), bridge(call_conduit(callee.handle, false), here)]
  await until(async () => resp_is_ok(await annAt.ask(creator)))
  await until(async () => resp_is_ok(await benAt.ask(joiner)))
  for (const one of [annAt, benAt]) expect(await one.hears()).toMatchObject({ kind: 9, peer_present: true })
  const frame = randomBytes(160)
  annAt.says(call_frame_req(2 ** 40, frame))
  const { kind, seq, payload } = await benAt.hears()
  expect([kind, seq, payload]).toEqual([8, 2 ** 40, frame])
})

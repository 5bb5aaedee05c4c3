/*
 * Starts a relay inside the test process and takes two fresh accounts through one conversation:
 * published keys, a first message into a queue, an answer by mail, its acknowledgement and the
 * deletion of the queue. Both people hold two connections, one for requests about published keys
 * and one that opens with a hello and carries messages. Every step uses sessions, cards or relay
 * state left by earlier ones, so the order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startRelay, type Relay } from '../../relay/index.ts'
import { unhex } from '../base/bytes.ts'
import { frame, PAD_HOLD, requestSizes, sizeClass } from '../wire/index.ts'
import * as core from './index.ts'

/** The core's bytes against a whole relay: what one of them misreads in both directions, the other shows. */

const LABEL = 2n ** 40n + 5n
const none = new Uint8Array(0)
let relay: Relay
let relayKey: Uint8Array

beforeAll(async () => {
  relay = await startRelay({ port: false })
  relayKey = unhex(relay.line.split('key=')[1]!)
})
afterAll(() => relay.stop())

/**
 * Opens a socket, completes the handshake and returns a function that sends one request and
 * resolves with its answer. Await each call before the next: nothing here matches answers to
 * requests by their id.
 */
async function connect(...first: Uint8Array[]): Promise<(request: Uint8Array) => Promise<Uint8Array>> {
  const socket = relay.connect()
  const noise = new core.NoiseSession(relayKey)
  // Each call replaces the handler, so of two waiting at once the first would never resolve.
  const next = () => new Promise<Uint8Array>((resolve) => { socket.onmessage = ({ data }) => resolve(new Uint8Array(data)) })
  await new Promise<void>((resolve) => { socket.onopen = resolve })
  socket.send(noise.handshake_write())
  noise.handshake_read(await next())
  let id = 0
  const ask = async (request: Uint8Array) => {
    // The padded size counts four bytes beyond the request, and the request's first byte selects
    // the sizes it may take. The answer loses its first four bytes in the same way.
    socket.send(noise.encrypt(frame(++id, request, sizeClass(4 + request.length, requestSizes(request[0]!)))))
    return noise.decrypt(await next()).subarray(4)
  }
  // These run before the caller gets `ask`, so a hello given here precedes whatever the test
  // sends.
  for (const request of first) expect(core.resp_is_ok(await ask(request))).toBe(true)
  return ask
}

test('two people meet through a relay, write, and leave nothing behind', async () => {
  const [ann, bob] = [core.account_new(), core.account_new()]
  const [annSign, bobSign] = [core.account_sign(ann), core.account_sign(bob)]

  const bobNamed = await connect(core.req_publish(bob))
  const pool = core.resp_count(await bobNamed(core.req_prekey_count(bob)))!
  expect(pool).toBe(core.otk_count(bob))
  const bobHidden = await connect(core.req_hello(true), core.req_register_queue(bob, LABEL, true, relayKey))
  expect(core.resp_version(await bobHidden(core.req_version('1.0.0', 1)))?.ver).toMatch(/^\d+\.\d+\.\d+$/)

  // Ann fetches what Bob published, and lays her first message into the queue of his address.
  const annNamed = await connect()
  const bundle = core.resp_bundle(await annNamed(core.req_fetch_bundle(bobSign)))!
  const info = core.bundle_info_check(bob, await bobNamed(core.req_bundle_info(bob)))
  // Ann's fetch has used up one of the one-time keys counted above, hence `pool - 1`.
  expect(info).toMatchObject({ kind: 1, present: true, verified: true, baseMatch: true, foreign: 0, pool: pool - 1 })
  // The new set goes out under a sequence number one above what the relay has just reported.
  expect(core.resp_is_ok(await bobNamed(core.req_replace_otks(bob, relayKey, Number(info.seq) + 1)))).toBe(true)
  // The card holds what a stranger needs for a deposit: the id of the queue and its write token.
  const card = core.card_decode(core.queue_card(bob, LABEL, true))
  const initial = core.send_initiate_queue_ext(
    ann, bobSign, bundle, card.queue_id, card.write_token, true, new Uint8Array(128), none, none, 1, true,
  )
  const annHidden = await connect(core.req_hello(true), initial.request)

  const fetched = core.resp_envelopes(await bobHidden(core.req_fetch_queue(bob, LABEL, relayKey, 16384)))
  expect(fetched.len).toBe(1)
  const accepted = core.env_accept(bob, fetched.get(0)!)
  expect(accepted.peer_sign).toEqual(annSign)

  // Bob answers in the mail form; Ann finds it by a poll among decoys and acknowledges it.
  core.set_delivery_v2(true)
  const text = new Uint8Array(128).fill(7)
  // Bob answers from the session and the peer keys that accepting Ann's message gave him, so this
  // cannot come before `env_accept`.
  const answer = core.send_message_ext(
    accepted.session, annSign, accepted.peer_dh, bobSign, text, 0n, accepted.peer_pq, accepted.peer_pq_gen, Date.now(), Date.now(),
    0, none, false, none,
  )
  expect(core.resp_error(await bobHidden(answer.request))).toBeUndefined()
  const poll = new core.MultiFetch()
  poll.add(initial.session, bobSign, annSign, 0, 4, 0)
  poll.add_decoys(core.fetch_decoy_key(ann), 4, 14)
  poll.mix()
  const request = poll.request2(relayKey, 2043 | PAD_HOLD)
  const mail = core.mail2_fetch(await annHidden(request))
  expect([mail.isFetch2, mail.len, mail.left]).toEqual([true, 1, false])
  // The poll was mixed with decoys, so the mail must first be bound to its place before its
  // counter can be read.
  expect(poll.counter(poll.bind(mail.get(0)!))).toBe(0)
  const { message } = core.env_message(ann, mail.get(0)!)
  // Ann still holds the session from her first message; this is the first frame she opens with it.
  expect(core.session_decrypt(initial.session, message).data).toEqual(text)

  const acks = new core.Mail2Acks()
  const now = Date.now()
  expect(acks.push(core.mail2_receipt(ann, mail.raw(0)!), 'bob', now)).toBe(true)
  // An acknowledgement is held back until it is due. Asking with a time 86,400,000 ms ahead, one
  // day, takes it out without waiting.
  expect(acks.takeDue(now + 86_400_000)).toBe(1)
  expect(core.resp_is_ok(await annHidden(core.mail2_ack_request(acks.cellPayload(0)!)))).toBe(true)
  expect(core.resp_is_ok(await bobHidden(core.req_delete_queue(bob, LABEL, relayKey)))).toBe(true)
  // The very bytes that were accepted before are now refused: with the queue gone, its write token
  // opens nothing.
  expect(core.resp_error(await annHidden(initial.request))).toContain('token')
})

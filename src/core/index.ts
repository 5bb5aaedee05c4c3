/**
 * The crypto core: every cryptographic operation of the client, under the fixed names of its contract.
 *
 * Calls take and return values: what goes in may be wiped or reused as soon as the call returns, what comes out belongs
 * to the caller. They are synchronous, fail by raising an error, and fail at once before `coreInit` has completed.
 * Results with a `free` hold copies of secrets: read them once and free them, on every path and before any wait.
 */

export { coreInit, protocol_version } from './start.ts'
export type { CoreExports } from './start.ts'
export type { DerivationAnswer, DerivationRequest } from './derivation.worker.ts'
/** For the diagnostics: results and long-lived objects that nobody has freed yet. */
export { liveObjects } from './objects.ts'

// Local sealing and key derivation
export { argon2_derive, argon2_derive_ex, open_local, psk_key, seal_local } from './local.ts'
/** Over one byte string, or several in a row. */
export { sha256 } from './binding.ts'

// Accounts, addresses, links
export { account_new, account_pq_gen, account_pq_pub, account_sign, my_mailbox, SPK_KEEP } from './accounts.ts'
export {
  account_address, account_key_to_address, account_key_to_address_legacy, addr_canon, addr_canon_contact, addr_kind,
  address_to_account, card_decode, contact_card_encode, my_queue_id, queue_card, queue_card_ext, queue_id_for, queue_token_encode,
} from './addresses.ts'
export type { AddressKind, CardError, CardInfo, ContactKind } from './addresses.ts'
export { link_parse, name_resolve } from './links.ts'
export type { LinkError, LinkForm, LinkInfo } from './links.ts'
/** Shared with the name service. */
export { ZONE_NICK, ZONES } from './zones.ts'

// Prekey bundles and one-time keys
export { account_bundle, bundle_info_check, bundle_peer_pq, peer_bundle_info } from './bundles.ts'
export type { BundleCheck, BundlePq, PeerBundleInfo } from './bundles.ts'
export { mint_otks, otk_count, rotate_spk_force, rotate_spk_if_due } from './prekeys.ts'
export type { MintResult, RotateResult } from './prekeys.ts'

// Identity signatures, safety numbers, key transparency
export {
  group_sign, group_verify, intro_sign, kt_leaf_hash, kt_verify_inclusion, safety_number, zcc_sign,
} from './signatures.ts'

// Signed relay lists and release manifests
export { RELEASE_SIGN_PUB, verify_relay_list, verify_release_manifest } from './publisher.ts'
export type { RelayList, ReleaseManifest } from './publisher.ts'

// The channel to a relay, its requests and answers, the poll planner
export { NoiseSession } from './noise.ts'
export {
  req_bundle_info, req_bundle_info_for, req_cover_deposit, req_delete_queue, req_feed_beacon, req_feed_stats, req_fetch_bundle,
  req_fetch_feed, req_fetch_mailbox, req_fetch_queue, req_hello, req_prekey_count, req_publish, req_register_queue,
  req_register_wake, req_release_chunk, req_release_manifest, req_replace_otks, req_version,
} from './requests.ts'
export {
  req_fetch_many, req_fetch_many_proof, req_fetch_session, req_fetch_session_proof, req_fetch_session_static,
} from './session-fetches.ts'
export {
  resp_bundle, resp_conduit, resp_count, resp_envelopes, resp_error, resp_feed_items, resp_is_ok, resp_release_chunk,
  resp_release_manifest, resp_version,
} from './responses.ts'
export type {
  ConduitEvent, EnvelopeList, FeedItemList, RelayVersion, ReleaseChunkReply, ReleaseManifestReply,
} from './responses.ts'
export { fetch_decoy_key, MultiFetch, piece_len, piece_sel } from './multifetch.ts'

// First contact, sessions, envelopes
export { queue_statement, queue_worked } from './queue-work.ts'
export { work_grind } from './work-grind.ts'
export { reseal_initial, send_initiate, send_initiate_queue, send_initiate_queue_ext, session_initiate } from './initials.ts'
export type { InitResult, SendInit } from './initials.ts'
export {
  delivery_v2, send_message, send_message_ext, session_clear_skipped, session_decrypt, session_encrypt, session_recv_mailbox,
  session_seed, session_sid, set_delivery_v2,
} from './sessions.ts'
export type { CryptResult, SendMsg } from './sessions.ts'
export { MAX_SKIPPED } from './ratchet.ts'
export {
  env_accept, env_counter_in_window, env_counter_in_window_v2, env_id, env_initial_frame, env_message, env_peek, session_accept,
} from './envelopes.ts'
export type { AcceptResult, EnvMsg, Peek, RecvInit } from './envelopes.ts'

// Delivery v2
export { Mail2Acks, mail2_ack_request, mail2_receipt } from './mail-acks.ts'
export type { Mail2Receipt } from './mail-acks.ts'
export { mail2_answer, mail2_cover_deposit, mail2_fetch, mail2_frame_req } from './mail-frames.ts'
export type { Mail2Fetched } from './mail-frames.ts'
export { Mail2Holds, mail2_grind_hold, mail2_grind_hold_bits, mail2_hold_request } from './mail-holds.ts'
export {
  mail2_elder_schedule, mail2_elder_tier, mail2_keep_d, mail2_missed_resend, mail2_next_resend, mail2_pick_elders,
} from './old-mail.ts'

// Watch sets and wake tags
export { wake_tag_derive, watch_decoys, watch_decoys_for, watch_queue, watch_set, watch_window } from './watch.ts'
export type { WatchSet } from './watch.ts'

// Files by mail
export { File2Hash, File2In, File2Out, file2_box_chunks, file2_chunk_data, file2_chunks, file2_max, file2_new } from './files.ts'
export type { File2Answer, File2Chunk } from './files.ts'

// Channels
export {
  feed_beacon_secret, feed_beacon_tok, feed_blob_chunk_size, feed_blob_ref_parse, feed_blob_seal, feed_card, feed_card_decode,
  feed_card_encode, feed_create, feed_epoch, feed_id_of_secret, feed_inline_max, feed_item_hash_of, feed_item_index, feed_item_key,
  feed_item_open, feed_item_open_key, feed_item_prev, feed_item_verify_ok, feed_locator, feed_locator_pub, feed_max_blob_chunks,
  feed_media_max, feed_open_blob_chunk, feed_verify_end_ok, feed_owner_fast_forward, feed_owner_next_i, feed_post_decode, feed_sign_pub_of_secret,
  feed_verify_head_ok, FeedPostBuilder, req_purge_feed,
} from './feeds.ts'
export type { FeedBlobRef, FeedBlobResult, FeedCardInfo, FeedNew, FeedPostResult, FeedPostView } from './feeds.ts'

// Calls
export {
  call_close, call_conduit, call_frame_req, call_glare_cmp, call_offer_accept, call_offer_create, call_offer_finalize, call_recv_key,
  call_relay_ladder, call_send_rekey,
} from './calls.ts'
export type { CallCreate, CallKeys, RecvKey } from './calls.ts'

// Files in channels of their own, as messages of older builds name them
export { file_blob_ref_parse, file_blob_seal, file_blob_seal_chunk, file_max_blob_chunks, file_media_max } from './file-blobs.ts'
export type { FileChunkResult } from './file-blobs.ts'

// For the relay: the answering side of the channel, and the checks behind every right it grants
export { acceptNoise } from './noise.ts'
export type { NoiseChannel } from './noise.ts'
export { ed25519Verify, grindHolds, randomBytes, x25519, x25519Public } from './binding.ts'
// For the registry of names: the seals, signatures and key agreements that its own rules are made of
export {
  aeadSeal, aeadTryOpen, argon2idInPlace, ed25519Public, ed25519Sign, hkdfSha256, kemDecapsulate, kemEncapsulate, kemPublic, sameSecret,
} from './binding.ts'
export { deriveArgon2id } from './argon2.ts'
export { bundleHolds } from './bundles.ts'

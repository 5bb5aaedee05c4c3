/** The domain zones of the name service. Ids are never reused; a new zone takes the next free one and its sorted place. */
export const ZONES: readonly (readonly [suffix: string, id: number])[] = Object.freeze([
  ['a', 2], ['agent', 4], ['air', 5], ['alert', 6], ['anon', 7], ['app', 8], ['blind', 9], ['board', 10], ['bot', 11],
  ['bridge', 12], ['bt', 13], ['capsule', 14], ['cash', 15], ['cast', 16], ['dao', 17], ['dapp', 18], ['dev', 19],
  ['drop', 20], ['feed', 21], ['forum', 22], ['gate', 23], ['git', 24], ['hop', 25], ['iam', 26], ['id', 27], ['key', 28],
  ['market', 29], ['media', 30], ['mesh', 31], ['mint', 32], ['node', 33], ['null', 34], ['proof', 35], ['pub', 36],
  ['relay', 37], ['room', 38], ['seed', 39], ['share', 40], ['sos', 41], ['stream', 42], ['swap', 43], ['swarm', 44],
  ['trust', 45], ['uptime', 46], ['vault', 47], ['void', 48], ['vote', 49], ['wot', 50], ['zelna', 1],
] as const)
/** Nicknames: a zone of the registry, but no domain suffix. */
export const ZONE_NICK = 3

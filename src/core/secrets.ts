/** Marks a secret that must not outlive the call, and gives it back. */
export type Keep = (secret: Uint8Array) => Uint8Array

/** Synchronous work on secrets: everything handed to `keep` is zeroed when `work` returns, also when it throws. */
export function withSecrets<T>(work: (keep: Keep) => T): T {
  const kept: Uint8Array[] = []
  try {
    return work((secret) => {
      kept.push(secret)
      return secret
    })
  } finally {
    for (const secret of kept) secret.fill(0)
  }
}

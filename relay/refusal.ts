import type { Response } from '../src/wire/index.ts'

/** Clients read meaning into words of these texts: "token", "proof-of-work", "purged", "full", "bridge" and a few more. */
export const refusal = (text: string): Response => ({ kind: 'Error', text })

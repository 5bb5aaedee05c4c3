/** In the place of a thread that checks proofs of payments, which takes real seconds: here each holds that is written as proofs are. */
export const checker = { check: async (): Promise<boolean> => true }

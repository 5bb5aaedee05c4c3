/** While a voice is recorded nothing else may sound. */
export const busy = { recording: false }

/** The synchronous inside of the package: its own front loads the code asynchronously. */
declare module 'argon2id/lib/argon2id.js' {
  export default function argon2id(
    input: {
      password: Uint8Array | undefined
      salt: Uint8Array
      memorySize: number
      passes: number
      parallelism: number
      tagLength: number
      secret?: Uint8Array
      ad?: Uint8Array
    },
    code: { memory: WebAssembly.Memory; instance: WebAssembly.Instance },
  ): Uint8Array
}

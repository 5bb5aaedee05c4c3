/** In place of `src/vault/index.ts`: nothing is written. A device that ends hands its record on. */
export * from '../../../src/vault/index.ts'

export const save = (): void => {}

/** What codes need of what stands further down. `src/app` plugs it in. */
export interface CodePorts {
  /** Codes run for minutes without a touch: for so long at most the lock waits. Gives what ends it. */
  keepOpen(ms: number): () => void
}

export const ports: CodePorts = { keepOpen: () => () => {} }
export function plugCodes(real: Partial<CodePorts>): void {
  Object.assign(ports, real)
}

/**
 * The shell's own updater: it alone checks signatures, knows what is newer, keeps what was fetched, and installs. The page
 * carries bytes to it and acts on its verdicts.
 */
export interface Floor {
  epoch: number
  seq: number
  /** The first 16 bytes of the manifest's digest, in hex. */
  id: string
}

export interface Descriptor extends Partial<Floor> {
  /** "table" until the table of chunks is there, then "download" and "ready"; or "failed". */
  state?: string
  /** This client is older than the release allows. */
  outdated?: boolean
  version?: string
  file?: string
  table?: string
  size?: number
  chunk?: number
  nchunks?: number
  total?: number
  /** Which chunks it holds, least significant bit first. */
  have?: string
  got?: number
  urgency?: number
  /** Hours over which clients spread their downloads. */
  rollout_h?: number
  notes?: unknown
}

export interface Status {
  floor?: Floor | null
  manifest?: Descriptor & { verdict?: string; expired?: boolean }
  job?: Descriptor & { descriptor?: Descriptor }
  metered?: boolean
  dataSaver?: boolean
  powerSave?: boolean
  /** The installed version. */
  name?: string
  install?: { state?: string; msg?: string }
}

export interface Progress {
  have?: string
  got?: number
  total?: number
  state?: string
}

export type Answer<T> = T & { error?: string }

/** No call fails: a refusal, silence and a broken bridge are all `error`. */
export interface NupNative {
  platform: 'android' | 'windows'
  status(): Promise<Answer<Status>>
  offer(json: Uint8Array, signature: Uint8Array): Promise<Answer<Descriptor & { need?: number }>>
  table(bytes: Uint8Array, file: string): Promise<Answer<Progress>>
  chunk(bytes: Uint8Array, idx: number, file: string): Promise<Answer<Progress>>
  finish(): Promise<Answer<Pick<Descriptor, 'version' | 'file' | 'size'>>>
  install(language: string): Promise<Answer<object>>
  clear(): Promise<Answer<object>>
}

const missing = async (): Promise<{ error: string }> => ({ error: 'unavailable' })

/** Plugged by the shells that have one; elsewhere nothing is ever fetched. */
export let nupNative: NupNative | (Omit<NupNative, 'platform'> & { platform: null }) = {
  platform: null, status: missing, offer: missing, table: missing, chunk: missing, finish: missing, install: missing, clear: missing,
}
export function plugUpdater(real: NupNative): void {
  nupNative = real
}
export const nupActive = (): boolean => nupNative.platform !== null

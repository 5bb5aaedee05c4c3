/**
 * The Android or desktop shell around this page. It puts one object into the page ahead of the page's own scripts and tells
 * news by events of the window; a browser has none. What only a shell needs is loaded only there.
 */
export interface Shell {
  platform: 'android' | 'desktop'
  /** Of a desktop. */
  system?: 'windows' | 'linux' | 'macos'
  /** What this build of the shell can do, as "ZelnaVault.ksMix". */
  methods: readonly string[]
  /**
   * Raises a `ShellError` where the shell refuses. A shell may answer late, or never. Bytes go as they are, and what belongs to
   * them goes in `headers`.
   */
  call(method: string, args?: object, headers?: Record<string, string>): Promise<unknown>
}

export interface ShellError extends Error {
  /** Absent when the shell knows no such method. */
  code?: string
  /** What belongs to the code. */
  data?: unknown
}

export const shell = (): Shell | undefined => (globalThis as { zelnaShell?: Shell }).zelnaShell
export const shellOffers = (method: string): boolean => !!shell()?.methods.includes(method)

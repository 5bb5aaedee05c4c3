/** Why a link does not stand, in words that say what its operator can do. Nobody's data is in them: only what the operator wrote. */

interface SocketError {
  message?: string
  error?: { code?: string; message?: string }
}

/** Certificates that nobody here vouches for, as Node names them. */
const UNTRUSTED = /CERT|SELF_SIGNED|UNABLE_TO_/

/** What the system said when no connection came about. */
export function notReached({ message, error }: SocketError = {}): Error {
  const code = error?.code ?? ''
  if (code === 'ERR_TLS_CERT_ALTNAME_INVALID') return new Error('its certificate is for another name')
  if (code === 'CERT_HAS_EXPIRED') return new Error('its certificate is out of date')
  if (UNTRUSTED.test(code)) {
    return new Error(`its certificate is not trusted here (${code}); for a certificate authority of your own start this relay with NODE_EXTRA_CA_CERTS`)
  }
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') return new Error('its name is not found')
  if (code === 'ECONNREFUSED') return new Error('nothing listens there')
  return new Error(error?.message || message || 'no connection')
}

/** It answered, and hung up at the first words. */
export const OTHER_KEY = 'it has another key than its line says, or is no relay'
export const NOT_NAMED = 'it does not name this relay in its own links'
export const SILENT = 'it does not answer'

/** A line without its key, as people read it. */
export const placeOf = (line: string): string => line.replace(/\?.*$/, '')

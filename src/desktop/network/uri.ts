/** A proxy as one text, which the engine takes and this device keeps, and as the fields that somebody fills in. */
export interface Fields {
  type: 'socks5' | 'http' | 'vless'
  host: string
  port: string
  user: string
  pass: string
  uuid: string
  security: 'tls' | 'none' | 'reality'
  sni: string
  pbk: string
  sid: string
  transport: 'tcp' | 'ws'
  path: string
}
export const noFields: Fields = {
  type: 'socks5', host: '', port: '', user: '', pass: '', uuid: '', security: 'tls', sni: '', pbk: '', sid: '', transport: 'tcp', path: '',
}

const encode = encodeURIComponent

/** Empty when something that the proxy needs is missing. */
export function proxyUri(form: Fields): string {
  const typed = Object.fromEntries(Object.entries(form).map(([name, text]) => [name, text.trim()])) as unknown as Fields
  const { type, user, pass, uuid, security, sni, pbk, sid, transport, path } = typed
  const bare = typed.host.replace(/^\[/, '').replace(/\]$/, '')
  const port = Number.parseInt(typed.port, 10)
  if (!bare || !(port >= 1 && port <= 65535)) return ''
  const place = `${bare.includes(':') ? `[${bare}]` : bare}:${port}`
  // A password without a login belongs to nobody.
  if (type !== 'vless') return `${type}://${user && `${encode(user)}:${encode(pass)}@`}${place}`
  if (!uuid || (security === 'reality' && !(pbk && sid))) return ''
  return `vless://${uuid}@${place}?${[
    `security=${security}`,
    sni && `sni=${encode(sni)}`,
    security === 'reality' && `pbk=${encode(pbk)}&sid=${encode(sid)}&fp=chrome`,
    `type=${transport}`,
    transport === 'ws' && path && `path=${encode(path)}`,
  ].filter(Boolean).join('&')}`
}

const decode = (text = ''): string => {
  try {
    return decodeURIComponent(text)
  } catch {
    return ''
  }
}

/** Undefined for a text of another kind. What can't be read stays empty. */
export function readProxyUri(uri: string): Fields | undefined {
  const [, type, rest = ''] = /^(socks5|http|vless):\/\/(.*)$/s.exec(uri) ?? []
  if (!type) return undefined
  const at = rest.indexOf('@')
  const login = rest.slice(0, Math.max(at, 0))
  const [place = '', query = ''] = rest.slice(at + 1).split('?')
  const [, inside, name, port = ''] = /^(?:\[([^\]]+)\]|([^:]+)):(\d+)$/.exec(place.split('/')[0]!) ?? []
  const fields: Fields = { ...noFields, type: type as Fields['type'], host: inside ?? name ?? '', port }
  // An id is no login: shown in that field, it would go to the next proxy in the open.
  if (type !== 'vless') {
    const [user, pass] = login.split(':')
    return { ...fields, user: decode(user), pass: decode(pass) }
  }
  const given = new Map(query.split('&').map((part) => part.split('=') as [string, string]))
  const value = (key: string): string => decode(given.get(key))
  const security = value('security')
  return {
    ...fields, uuid: decode(login.split(':').at(-1)), security: security === 'none' || security === 'reality' ? security : 'tls',
    sni: value('sni'), pbk: value('pbk'), sid: value('sid'), path: value('path'), transport: value('type') === 'ws' ? 'ws' : 'tcp',
  }
}

/** As the engine takes it. Everything that is no SOCKS5 and no HTTP is its business to refuse. */
export function proxyConfig(uri: string): string {
  const trimmed = uri.trim()
  const type = /^(socks5|http):\/\//.exec(trimmed)?.[1] ?? 'vless'
  return JSON.stringify(trimmed ? { enabled: true, entries: [{ type, uri: trimmed }] } : { enabled: false, entries: [] })
}

/** Kind, host and port: all of a proxy that may be shown, and how the engine names it. */
export function proxySpec(uri: string): string {
  const [, scheme, rest = ''] = /^([^:]+):\/\/(?:.*@)?([^/?#]*)/.exec(uri.trim()) ?? []
  return `${scheme}://${rest}`
}

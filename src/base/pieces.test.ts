import { expect, it } from 'vitest'
import { dec, enc } from './bytes.ts'
import { Listener, Teller, withWhole, type Piece } from './pieces.ts'

it('another thread hears each text whole, whatever changed, moved, came twice or went, and only what is new travels', () => {
  const teller = new Teller()
  const listener = new Listener()
  const [first, second, third] = ['привет', 'long ago', ''].map(enc) as [Uint8Array, Uint8Array, Uint8Array]
  const texts: [Piece[], number][] = [
    [['{', first, ',', second, ',', third, '}'], 24],
    [['{', first, ',', second, ',', third, '}'], 0],
    [['{', second, ',', first, '}'], 0],
    [['{', second, ';', second, '}'], 1],
    [[], 0],
    [['{', first, '}'], 14],
  ]
  for (const [text, travels] of texts) {
    const told = structuredClone(teller.tell(text))
    expect(told.fresh).toHaveLength(travels)
    expect(withWhole(listener.hear(told), dec)).toBe(withWhole(text, dec))
  }
})

it('a text is gone from the room where it lay', () => {
  const room = withWhole(['днев', enc('ник')], (whole) => {
    expect(dec(whole)).toBe('дневник')
    return whole
  })
  expect(room.every((byte) => byte === 0)).toBe(true)
})

import { afterEach, expect, test, vi } from 'vitest'
import { wayToInstall } from './environment.view.ts'

afterEach(() => vi.unstubAllGlobals())
const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko)'
const ANDROID = 'Mozilla/5.0 (Linux; Android 14; Pixel 8'

test.each([
  ['Safari on an iPhone', `${IPHONE} Version/17.0 Mobile/15E148 Safari/604.1`, 0, 'gate.sub', 4],
  ['Safari on an iPad that passes for a Mac', 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/17.0 Safari/605.1.15', 5, 'gate.sub', 4],
  ['another browser on an iPhone', `${IPHONE} CriOS/120.0 Mobile/15E148 Safari/604.1`, 5, 'gate.iosOpenSafari', 0],
  ['a browser on Android', `${ANDROID}) AppleWebKit/537.36 Chrome/131.0.0.0 Mobile Safari/537.36`, 5, 'gate.sub', 2],
  ['a page inside of an application', `${ANDROID}; wv) AppleWebKit/537.36 Version/4.0 Chrome/131.0.0.0`, 5, 'gate.androidOpenChrome', 0],
  ['a desktop', 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/17.0 Safari/605.1.15', 0, undefined, undefined],
])('%s', (_case, userAgent, maxTouchPoints, sub, steps) => {
  vi.stubGlobal('navigator', { userAgent, maxTouchPoints, standalone: false })
  const way = wayToInstall()
  expect([way?.sub, way?.steps.length]).toEqual([sub, steps])
})

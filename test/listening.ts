/** For `before` of a browser: whether a microphone or camera is on, and how long one was while nothing on top of the screen said so. */
const SHOW_IT = ['callOverlay', 'callMini', 'voiceModal', 'circleModal', 'mScan']

export const watchListening = `
  const tracks = []
  const open = navigator.mediaDevices?.getUserMedia.bind(navigator.mediaDevices)
  if (open) navigator.mediaDevices.getUserMedia = async (wish) => {
    const stream = await open(wish)
    tracks.push(...stream.getTracks())
    return stream
  }
  globalThis.listens = () => tracks.some(({ readyState }) => readyState === 'live')
  // What lies on top at its middle is itself: being in the page is not being seen.
  globalThis.isSeen = (id) => {
    const node = document.getElementById(id)
    if (!node?.checkVisibility()) return false
    const { x, y, width, height } = (node.querySelector(':scope > .card') ?? node).getBoundingClientRect()
    return !!document.elementFromPoint(x + width / 2, y + height / 2)?.closest('#' + id)
  }
  globalThis.unseen = 0
  let since = 0
  setInterval(() => {
    if (!listens() || ${JSON.stringify(SHOW_IT)}.some(isSeen)) since = 0
    else unseen = Math.max(unseen, performance.now() - (since ||= performance.now()))
  }, 50)
`
/** A step of the page may lie between the two. */
export const AT_ONCE_MS = 300

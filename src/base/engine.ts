/** The engine of Safari, and of every browser on an iPhone. */
export function onWebKit(): boolean {
  const { userAgent } = navigator
  return /iPhone|iPad|iPod/.test(userAgent)
    || (userAgent.includes('AppleWebKit/') && !/Chrome\/|Chromium\/|CriOS|FxiOS|EdgiOS|Edg\/|Android/.test(userAgent))
}

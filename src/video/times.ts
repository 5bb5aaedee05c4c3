/** "0:07", "12:05", "1:02:03". */
export function vidFmtDur(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds + 0.02))
  const two = (part: number): string => String(part).padStart(2, '0')
  const minutes = Math.floor(whole / 60)
  return minutes < 60 ? `${minutes}:${two(whole % 60)}` : `${Math.floor(minutes / 60)}:${two(minutes % 60)}:${two(whole % 60)}`
}

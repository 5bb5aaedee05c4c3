/**
 * A picker of the system covers the page, and a phone's browser then calls it hidden: a lock would throw the choice away. It
 * comes only after the page is seen again, or never, where a browser does not tell that somebody changed their mind.
 */
import { ports } from './ports.ts'
import { holdLock } from './relock.ts'

const LONGEST_MS = 180_000
const CHOICE_MS = 5000

interface Picker {
  chosen: boolean
  end(): void
  timer: ReturnType<typeof setTimeout>
}
let open: Picker | undefined

function close(): void {
  if (!open) return
  const { end, timer } = open
  open = undefined
  clearTimeout(timer)
  end()
}

/** `field`: the one that was pressed and tells of the choice. */
function pickerOpened(field: EventTarget): void {
  const end = holdLock('pick')
  close()
  const picker: Picker = (open = { chosen: false, end, timer: setTimeout(close, LONGEST_MS) })
  for (const event of ['change', 'cancel']) {
    field.addEventListener(event, () => {
      picker.chosen = true
      if (open === picker && !ports.hidden()) close()
    }, { once: true })
  }
}

function pageSeen(): void {
  if (!open || ports.hidden()) return
  if (open.chosen) return close()
  clearTimeout(open.timer)
  open.timer = setTimeout(close, CHOICE_MS)
}

export function watchPickers(): void {
  ports.onPicker(pickerOpened)
  ports.onVisibility(pageSeen)
}

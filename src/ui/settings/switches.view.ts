/** The native controls of the settings, by id. */
import { el } from '../../kit/index.view.ts'

export const control = (id: string): HTMLInputElement | null => el<HTMLInputElement>(id)

export function check(id: string, on: boolean): void {
  const box = control(id)
  if (box) box.checked = on
}

/** What leaving and coming back need of the screens. `src/app` plugs them in; without them every question is refused. */
export interface PasswordQuestion {
  title?: string
  desc?: string
}

export interface BackupScreens {
  /**
   * `create`: a new password, strong enough and typed twice. Otherwise one that exists, of whatever strength. Null when it
   * was not given.
   */
  backupPassFlow(create: boolean, question?: PasswordQuestion): Promise<string | null>
}

export const screens: BackupScreens = {
  backupPassFlow: async () => null,
}
export function plugBackup(real: Partial<BackupScreens>): void {
  Object.assign(screens, real)
}

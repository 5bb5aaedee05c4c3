import { netTransportPlatform } from '../net/index.ts'

/** In the Android or the desktop shell, which bring the page along and ring by themselves. */
export const inShell = (): boolean => netTransportPlatform() || 'zelnaYgg' in globalThis

import type { BackupSink } from '../../backup/index.ts'
import { lateRoom } from '../../base/late.ts'
import { inShell } from '../shell.ts'

export const canStream = (): boolean => !inShell() && !!globalThis.navigator?.serviceWorker?.controller

const streams = lateRoom(() => import('./export.view.ts'))
/** Copies of an account are rare: what gives them to the browser comes late. */
export const streamToDisk = async (name: string, abort: { on: boolean }): Promise<BackupSink> => (await streams.load()).streamToDisk(name, abort)

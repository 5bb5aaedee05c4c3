/** What the system shows outside of the page, once its owner has allowed it. */
import { existsSync, writeFileSync } from 'node:fs'
import type { Methods } from './bridge.ts'

export interface Notice {
  title: string
  body: string
}

export class Notices {
  readonly shown: Notice[] = []

  constructor(private readonly permission: string) {}

  readonly show = ({ title, body }: Notice): void => {
    this.shown.push({ title, body })
    console.log(`[a notice] ${title}: ${body}`)
  }

  readonly methods: Methods = {
    'ZelnaNotices.allowed': () => ({ on: existsSync(this.permission) }),
    'ZelnaNotices.ask': () => {
      writeFileSync(this.permission, '')
      return { on: true }
    },
    'ZelnaNotices.show': this.show,
  }
}

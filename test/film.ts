/** One screen as another device's camera sees it: every picture that it shows, one after the other in a file. */
import { writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'

/** Films until it has so many pictures. */
export async function film(page: Page, file: string, pictures: number): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const seen: Buffer[] = []
  await new Promise<void>((resolve, reject) => {
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      seen.push(Buffer.from(data, 'base64'))
      if (seen.length === pictures) resolve()
      else session.send('Page.screencastFrameAck', { sessionId }).catch(reject)
    })
    session.send('Page.startScreencast', { format: 'jpeg', quality: 85 }).catch(reject)
  })
  await session.send('Page.stopScreencast')
  writeFileSync(file, Buffer.concat(seen))
}

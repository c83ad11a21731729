import { readFile } from 'node:fs/promises'
import type { Browser } from '@playwright/test'

/** What all processes of the browser hold of this machine's memory for themselves, in mebibytes. Only on Linux. */
export async function memoryOf(browser: Browser): Promise<number> {
  const devTools = await browser.newBrowserCDPSession()
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo')
  await devTools.detach()
  const own = await Promise.all(
    processInfo.map(async ({ id }) => {
      const status = await readFile(`/proc/${id}/status`, 'utf8').catch(() => '')
      return Number(/^RssAnon:\s+(\d+)/m.exec(status)?.[1] ?? 0)
    }),
  )
  return own.reduce((sum, kilobytes) => sum + kilobytes, 0) / 1_024
}

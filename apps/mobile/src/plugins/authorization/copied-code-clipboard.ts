import { createSerialQueue } from '@/lib/serial-queue'
import { clipboard } from '@/platform/device/clipboard'
import { deviceInfo } from '@/platform/device/device-info'

const inTurn = createSerialQueue()

/** Puts a sign-in code on the clipboard, and takes it away again unless the user has copied something else since. */
export function createCopiedCodeClipboard() {
  let copied: { code: string } | null = null
  return {
    copy: (code: string) =>
      inTurn(async () => {
        await clipboard.setText(code)
        copied = { code }
        return copied
      }),
    clear: () =>
      inTurn(async () => {
        const last = copied
        copied = null
        // A browser would ask the user whether the app may read what they copied.
        if (!last || deviceInfo.platform === 'web') return
        const text = await clipboard.getText().catch(() => '')
        if (text === last.code) await clipboard.setText('').catch(() => undefined)
      }),
  }
}

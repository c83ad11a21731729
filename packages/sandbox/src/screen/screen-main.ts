/*
 * Serves a drawn screen to the parent process: each message names one of its methods, and the
 * result or error goes back under the same id, so a slow call may be overtaken by a later one.
 */
import type { HostScreen } from 'computer/remote-desktop/host-screen'
import { createDrawnScreen } from './drawn-screen.ts'

const [folder = '.', password = ''] = process.argv.slice(2)
const screen = createDrawnScreen(folder, password)

process.on('message', async ({ id, name, args }: { id: number; name: keyof HostScreen; args: unknown[] }) => {
  try {
    const result = await (screen[name] as (...args: unknown[]) => unknown)(...args)
    process.send?.({ id, result })
  } catch (error) {
    process.send?.({ id, error: error instanceof Error ? error.message : String(error) })
  }
})
// The computer it belongs to is gone.
process.on('disconnect', () => process.exit(0))

// npm run android: builds the app and starts it on the phone or emulator that is connected.
import { join } from 'node:path'
import { PREFERRED_PORT } from './sandbox.mjs'
import { Complaint, install, main, root, run, serve } from './toolchain.mjs'

await main(async () => {
  await install()
  // The phone then finds the sandbox of this machine at its own localhost: it speaks to no other without encryption.
  const reached = await run('adb', ['reverse', `tcp:${PREFERRED_PORT}`, `tcp:${PREFERRED_PORT}`]).catch(() => null)
  if (!reached) throw new Complaint('The Android SDK is missing: install it, and put its platform-tools on the PATH.')
  if (reached.code !== 0) throw new Complaint(`No phone answers: ${reached.output.trim().split('\n').at(-1)}`)
  process.exitCode = await serve('expo', ['run:android', ...process.argv.slice(2)], {
    cwd: join(root, 'apps/mobile'),
    extraEnv: { CI: '', EXPO_OFFLINE: '' },
  })
})

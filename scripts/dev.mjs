// npm run dev: the sandbox and the app in the browser; both start again on save.
import { join } from 'node:path'
import { freePort, PREFERRED_PORT, sandboxCommand } from './sandbox.mjs'
import { Complaint, install, main, root, serve } from './toolchain.mjs'

const METRO_PORT = 8081

await main(async () => {
  if (process.argv.length > 2) throw new Complaint('npm run dev takes no options.')
  await install()
  const port = await freePort(PREFERRED_PORT)
  const appPort = await freePort(METRO_PORT)
  console.log(`The app will be at http://localhost:${appPort}, what it talks to at http://localhost:${port}.`)
  process.exitCode = await Promise.race([
    serve('node', ['--watch', '--watch-preserve-output', ...sandboxCommand(port)]),
    serve('expo', ['start', '--web', '--localhost', '--port', `${appPort}`], {
      cwd: join(root, 'apps/mobile'),
      // With CI set, Metro would not look for changes. BROWSER: whoever wants one opens it.
      extraEnv: { CI: '', BROWSER: 'none', EXPO_PUBLIC_SERVICE_ORIGIN: `http://localhost:${port}` },
    }),
  ])
})

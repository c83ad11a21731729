// npm run dev: the sandbox, and the app in the browser that reloads on save.
import { join } from 'node:path'
import { install, main, root, serve } from './toolchain.mjs'

await main(async () => {
  install()
  const home = join(root, '.sandbox')
  const origin = 'http://localhost:4780'
  const sandbox = [
    '--disable-warning=ExperimentalWarning',
    join(root, 'packages/sandbox/src/main.ts'),
    '--port',
    '4780',
  ]
  await Promise.race([
    serve('node', [...sandbox, '--state', join(home, 'state.db'), '--work', join(home, 'work')]),
    serve('expo', ['start', '--web'], {
      cwd: join(root, 'apps/mobile'),
      extraEnv: { CI: '', EXPO_PUBLIC_SERVICE_ORIGIN: origin },
    }),
  ])
  process.exit()
})

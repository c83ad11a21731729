// npm start: the app in the browser, with a small world of its own to talk to.
import { createServer } from 'node:net'
import { join } from 'node:path'
import { Complaint, install, main, root, serve } from './toolchain.mjs'
import { buildWebApp } from './web-app.mjs'

const PREFERRED_PORT = 4780

function isFree(port) {
  return new Promise((resolve) => {
    const probe = createServer()
    probe.once('error', () => resolve(false))
    probe.listen(port, '127.0.0.1', () => probe.close(() => resolve(true)))
  })
}

async function choosePort(args) {
  const at = args.indexOf('--port')
  if (at >= 0) return []
  for (let port = PREFERRED_PORT; port < PREFERRED_PORT + 50; port++)
    if (await isFree(port)) return ['--port', `${port}`]
  throw new Complaint(`No port from ${PREFERRED_PORT} on is free; name one with "npm start -- --port N".`)
}

await main(async () => {
  const args = process.argv.slice(2)
  install()
  const home = join(root, '.sandbox')
  const web = join(home, 'web')
  if (!args.includes('--help')) await buildWebApp(web)
  const own = args.includes('--state') ? [] : ['--state', join(home, 'state.db'), '--work', join(home, 'work')]
  process.exitCode = await serve('node', [
    '--disable-warning=ExperimentalWarning',
    join(root, 'packages/sandbox/src/main.ts'),
    ...(await choosePort(args)),
    '--web',
    web,
    ...own,
    ...args,
  ])
})

// npm start: the app in the browser, with a small world of its own to talk to.
import { freePort, PREFERRED_PORT, requireFreePort, sandboxCommand, sandboxProgram } from './sandbox.mjs'
import { install, main, run, serve } from './toolchain.mjs'
import { buildWebApp } from './web-app.mjs'

function namedPort(options) {
  const at = options.findIndex((option) => /^--port(=|$)/.test(option))
  return at < 0 ? null : Number(options[at].split('=')[1] ?? options[at + 1])
}

await main(async () => {
  const options = process.argv.slice(2)
  await install()
  // The sandbox knows its options; asked now, it refuses a wrong one before the app is built.
  const help = await run('node', [...sandboxProgram, ...options, '--help'])
  if (help.code !== 0 || options.includes('--help') || options.includes('-h')) {
    console.log(help.output.trim())
    process.exitCode = help.code
    return
  }
  const named = namedPort(options)
  if (named) await requireFreePort(named)
  const web = await buildWebApp()
  // Port 0 is for a visit: any port, and nothing kept.
  const sandbox = named === 0 ? sandboxProgram : sandboxCommand(named ?? (await freePort(PREFERRED_PORT)))
  process.exitCode = await serve('node', [...sandbox, '--web', web, ...options])
})

// npm run bench: figures measured side by side, one file after the other. Name parts of file names to run only those.
import { install, main, run } from './toolchain.mjs'

await main(async () => {
  install()
  const args = ['run', '--config', 'vitest.bench.config.ts', '--reporter', 'default', ...process.argv.slice(2)]
  process.exitCode = (await run('vitest', args, { inherit: true })).code
})

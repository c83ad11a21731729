// npm run bench: figures measured side by side, one file after the other. Name parts of file names to run only those.
import { install, main, serve } from './toolchain.mjs'

await main(async () => {
  await install()
  const options = ['run', '--config', 'vitest.bench.config.ts', ...process.argv.slice(2)]
  process.exitCode = await serve('vitest', options)
})

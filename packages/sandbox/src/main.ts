import { runCommand } from './command.ts'
import { createHost } from './host/create-host.ts'

await runCommand(process.argv.slice(2), createHost)

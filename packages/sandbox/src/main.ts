/*
 * Hands the typed arguments and the factory for computers to the command.
 */
import { createHost } from 'computer/create-host'
import { runCommand } from './command.ts'

await runCommand(process.argv.slice(2), createHost)

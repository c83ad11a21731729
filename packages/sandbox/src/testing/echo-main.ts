/*
 * Runs the sandbox command with the echo host as computer.
 */
import { runCommand } from '../command.ts'
import { createEchoHost } from './test-sandbox.ts'

await runCommand(process.argv.slice(2), createEchoHost)

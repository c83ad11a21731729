import { pathToFileURL } from 'node:url'
import type { BeginPlugin } from 'computer/plugins/program'
import { runPluginProgram } from 'computer/plugins/run-program'
import type { CallMessage } from 'computer/plugins/two-way-calls'

/** Runs the program of one plugin, named as the only argument. */
const { default: begin } = (await import(pathToFileURL(process.argv[2] ?? '').href)) as { default: BeginPlugin }
const take = runPluginProgram(begin, (message) => process.send?.(message))

process.on('message', (message) => take(message as CallMessage))
// The computer it belongs to is gone.
process.on('disconnect', () => process.exit(0))

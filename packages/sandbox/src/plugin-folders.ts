import { fork } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { PluginFolders } from './host/types.ts'

const ROOT = fileURLToPath(new URL('../plugins', import.meta.url))
const PROGRAM = fileURLToPath(new URL('plugin-main.ts', import.meta.url))

/** The plugins that come with this sandbox: a folder each, whose program runs in a process of its own. */
export const pluginFolders: PluginFolders = {
  names: () => readdirSync(ROOT),
  paths(folder) {
    const entries = readdirSync(join(ROOT, folder), { recursive: true, withFileTypes: true })
    return entries
      .filter((entry) => entry.isFile())
      .map((entry) => relative(join(ROOT, folder), join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
      .sort()
  },
  read(folder, path) {
    const file = resolve(ROOT, folder, path)
    if (!file.startsWith(join(ROOT, folder) + sep)) throw new Error(`${path} lies outside the plugin`)
    return readFileSync(file)
  },
  run(folder, { onMessage, onEnd }) {
    // Passwords and settings of the sandbox are no business of a plugin.
    const env = { PATH: process.env.PATH, LANG: 'C.UTF-8', NODE_ENV: 'production' } as const
    const child = fork(PROGRAM, [join(ROOT, folder, 'program.ts')], {
      env,
      execArgv: ['--disable-warning=ExperimentalWarning'],
    })
    child.on('message', onMessage)
    child.on('exit', onEnd)
    return {
      send: (message) => void (child.connected && child.send(message as object)),
      stop: () => void child.kill(),
    }
  },
}

import { fork } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { PluginFolders } from 'computer/types'

/** Those that come with this sandbox, and whatever else somebody wants to try. */
const ROOTS = [fileURLToPath(new URL('../plugins', import.meta.url)), process.env.SANDBOX_PLUGINS ?? ''].filter(Boolean)
const PROGRAM = fileURLToPath(new URL('plugin-main.ts', import.meta.url))

function folderOf(name: string): string {
  const root = ROOTS.find((candidate) => existsSync(join(candidate, name, 'manifest.json')))
  if (!root) throw new Error(`There is no plugin ${name}`)
  return join(root, name)
}

/** The plugins of this machine: a folder each, whose program runs in a process of its own. */
export const pluginFolders: PluginFolders = {
  names: () => ROOTS.flatMap((root) => readdirSync(root)),
  paths(folder) {
    const root = folderOf(folder)
    const entries = readdirSync(root, { recursive: true, withFileTypes: true })
    return entries
      .filter((entry) => entry.isFile())
      .map((entry) => relative(root, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
      .sort()
  },
  read(folder, path) {
    const root = folderOf(folder)
    const file = resolve(root, path)
    if (!file.startsWith(root + sep)) throw new Error(`${path} lies outside the plugin`)
    return readFileSync(file)
  },
  run(folder, { onMessage, onEnd }) {
    // Passwords and settings of the sandbox are no business of a plugin.
    const env = { PATH: process.env.PATH, LANG: 'C.UTF-8', NODE_ENV: 'production' } as const
    const child = fork(PROGRAM, [join(folderOf(folder), 'program.ts')], {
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

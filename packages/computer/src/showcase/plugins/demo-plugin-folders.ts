import { utf8Bytes } from 'tamber-shared/base64url'
import { runPluginProgram } from '../../plugins/run-program.ts'
import type { CallMessage } from '../../plugins/two-way-calls.ts'
import type { PluginFolders } from '../../types.ts'
import { DEMO_PLUGINS, type DemoPlugin } from './demo-plugins.ts'

function find(folder: string): DemoPlugin {
  const plugin = DEMO_PLUGINS.find(({ manifest }) => manifest.id === folder)
  if (!plugin) throw new Error(`There is no plugin ${folder}`)
  return plugin
}

/** The showcase's plugins. Their programs run beside the computer's own, as they do nothing to the machine. */
export const demoPluginFolders: PluginFolders = {
  names: () => DEMO_PLUGINS.map(({ manifest }) => manifest.id),
  paths: (folder) => ['manifest.json', ...Object.keys(find(folder).files)].sort(),
  read(folder, path) {
    const { manifest, files } = find(folder)
    const text = path === 'manifest.json' ? JSON.stringify(manifest) : files[path]
    if (text === undefined) throw new Error(`${folder} has no ${path}`)
    return utf8Bytes(text)
  },
  run(folder, { onMessage }) {
    let isStopped = false
    // Copies, as between two programs, and never within the call that sends them.
    const later = (deliver: (message: CallMessage) => void) => (message: unknown) => {
      const text = JSON.stringify(message)
      queueMicrotask(() => isStopped || deliver(JSON.parse(text) as CallMessage))
    }
    const take = later(runPluginProgram(find(folder).begin, later(onMessage)))
    return {
      send: take,
      stop() {
        isStopped = true
      },
    }
  },
}

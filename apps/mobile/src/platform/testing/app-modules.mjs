// Lets plain Node run the app's modules: "@/", paths without an ending, and a module's twin for Node first.
import { existsSync } from 'node:fs'
import { registerHooks } from 'node:module'
import { fileURLToPath } from 'node:url'

const src = new URL('../../', import.meta.url)
const ENDINGS = ['.node.ts', '.ts']

registerHooks({
  resolve(specifier, context, next) {
    const isOwn = /^(@|\.\.?)\//.test(specifier)
    if (isOwn) {
      const base = specifier.startsWith('@/') ? new URL(specifier.slice(2), src) : new URL(specifier, context.parentURL)
      const ending = ENDINGS.find((candidate) => existsSync(fileURLToPath(base.href + candidate)))
      if (ending) return next(base.href + ending, context)
    }
    return next(specifier, context)
  },
})

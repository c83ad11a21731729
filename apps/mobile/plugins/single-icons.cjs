/**
 * A Babel plugin that turns one import of several icons into a default import for each, taken from
 * the icon's own file. The package's index is read as text when the first such import is met, and
 * the map made from it is kept for the imports that follow.
 */
const { readFileSync } = require('node:fs')
const { dirname, join } = require('node:path')

const PACKAGE = 'lucide-react-native'

let files = null
/** Which file holds the icon of each name. */
function iconFiles() {
  if (files) return files
  files = new Map()
  const index = readFileSync(join(dirname(require.resolve(PACKAGE)), '../esm/lucide-react-native.mjs'), 'utf8')
  // A line can give one file several names: `{ default as House, default as Home } from
  // './icons/house.mjs'` files both `House` and `Home` under `house`.
  for (const [, names, file] of index.matchAll(/^export \{ (.+) \} from '\.\/icons\/(.+)\.mjs';$/gm)) {
    for (const name of names.split(', ')) files.set(name.replace('default as ', ''), file)
  }
  return files
}

/** Imports each icon from its own file: through the package's index, the app would carry all fifteen hundred. */
module.exports = ({ types: t }) => ({
  name: 'single-icons',
  visitor: {
    ImportDeclaration(path) {
      const { source, specifiers, importKind } = path.node
      if (source.value !== PACKAGE || importKind === 'type') return
      const values = specifiers.filter((specifier) => specifier.importKind !== 'type')
      path.replaceWithMultiple(
        values.map((specifier) => {
          // A default or namespace import names no single icon, so it ends in the error below,
          // like an unknown name.
          const file = t.isImportSpecifier(specifier) && iconFiles().get(specifier.imported.name)
          if (!file) throw path.buildCodeFrameError(`Not an icon of ${PACKAGE}: ${specifier.local.name}`)
          const single = t.importDefaultSpecifier(specifier.local)
          return t.importDeclaration([single], t.stringLiteral(`${PACKAGE}/icons/${file}`))
        }),
      )
    },
  },
})

/*
 * Runs withModuleNames over one module text that mixes static, bare and late imports with a quoted
 * look-alike and import.meta.
 */
import { expect, test } from 'vitest'
import { withModuleNames } from './page-modules'

test('addresses in a module become names, wherever they stand, and texts that look like imports stay', () => {
  const source = [
    `import{a}from"./a.js";import'../style.js'`,
    `export * from '/js/deep/b.js'`,
    `import vue from 'vue'`,
    `const words = "import x from './not.js'"`,
    `const later = () => import('./c.js')`,
    `const picture = new URL('./p.png', import.meta.url)`,
  ].join('\n')
  const { text, needs } = withModuleNames(source, 'js/main.js')
  // Static addresses resolve against js/main.js, so '../style.js' becomes style.js. The bare 'vue'
  // and the late './c.js' are not needed before the module starts, so neither is listed.
  expect(needs).toEqual(['js/a.js', 'style.js', 'js/deep/b.js'])
  expect(text.split('\n')).toEqual([
    `import{a}from"file-module:/js/a.js";import'file-module:/style.js'`,
    `export * from 'file-module:/js/deep/b.js'`,
    `import vue from 'vue'`,
    `const words = "import x from './not.js'"`,
    `const later = () => __importFile("https://files.invalid/js/main.js")('./c.js')`,
    `const picture = new URL('./p.png', ({url:"https://files.invalid/js/main.js"}).url)`,
  ])
})

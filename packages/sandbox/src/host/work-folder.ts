/*
 * Fills an empty work folder with a tiny JavaScript project and commits it, so that an agent has
 * files, a passing test and a git history to work with.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const FILES: Record<string, string> = {
  'README.md': `# Garden diary

Notes which plants were watered and when, and says what is thirsty today.

Run \`node --test\` to check it.
`,
  'package.json': `${JSON.stringify({ name: 'garden-diary', version: '0.3.0', type: 'module', scripts: { test: 'node --test' } }, null, 2)}\n`,
  'src/thirst.js': `/** Days that a plant can go without water. */
const PATIENCE = { fern: 2, basil: 1, cactus: 21 }

export function isThirsty(plant, lastWatered, today) {
  const days = Math.floor((today - lastWatered) / 86_400_000)
  return days >= (PATIENCE[plant] ?? 3)
}
`,
  'src/thirst.test.js': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isThirsty } from './thirst.js'

const day = 86_400_000
test('a fern is thirsty after two days', () => assert.equal(isThirsty('fern', 0, 2 * day), true))
test('a cactus is patient', () => assert.equal(isThirsty('cactus', 0, 20 * day), false))
`,
}

/** A small real project under git, made on the computer's first start. */
export function prepareWorkFolder(folder: string): void {
  // The README marks a prepared folder: while it exists, later starts write nothing, and changes
  // made to the project survive.
  if (existsSync(join(folder, 'README.md'))) return
  for (const [path, text] of Object.entries(FILES)) {
    // Creates the work folder itself as well as src, and does not mind when they exist already.
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  // The name and address go along with each call, so the commit does not depend on the git
  // settings of whoever runs this.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args], {
      cwd: folder,
      stdio: 'ignore',
    })
  // The steps build on each other, and the first that fails skips the rest; the files are written
  // by then.
  try {
    git('init', '--initial-branch=main')
    git('add', '--all')
    git('commit', '--message', 'Start the garden diary')
  } catch {
    // Without git the project is just a folder.
  }
}

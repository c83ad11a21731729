/*
 * Keeps three small projects as maps from a relative path to the content of a file, and writes one
 * of them into a home folder on request. The keys of the map of projects serve as folder names and
 * as the type that callers choose from. The contents stand in template strings, so a backtick, a
 * placeholder or a backslash that belongs to the written file has to be escaped here.
 */
import type { Machine } from '../machine.ts'
import { join } from '../paths.ts'

type Files = Record<string, string | Uint8Array>
const packageJson = (name: string, version: string) =>
  `${JSON.stringify({ name, version, type: 'module', scripts: { test: 'node --test' } }, null, 2)}\n`

/**
 * The rule counts whole days: a fern at two days is thirsty because 2 >= 2, a cactus at twenty is
 * not because 20 < 21, and a plant outside the table gets three. The seeded conversations quote
 * the PATIENCE line word for word, so change it there too.
 */
const GARDEN_DIARY: Files = {
  'README.md': `# Garden diary

Notes which plants were watered and when, and says what is thirsty today.

- \`node src/today.js\` prints today's round.
- \`node --test\` checks it.
`,
  'package.json': packageJson('garden-diary', '0.3.0'),
  'data/plants.json': `${JSON.stringify(
    [
      { name: 'fern', bed: 1, lastWatered: '2026-01-04' },
      { name: 'basil', bed: 2, lastWatered: '2026-01-05' },
      { name: 'cactus', bed: 3, lastWatered: '2025-12-20' },
    ],
    null,
    2,
  )}\n`,
  'src/thirst.js': `/** Days that a plant can go without water. */
const PATIENCE = { fern: 2, basil: 1, cactus: 21 }

export function isThirsty(plant, lastWatered, today) {
  const days = Math.floor((today - lastWatered) / 86_400_000)
  return days >= (PATIENCE[plant] ?? 3)
}
`,
  'src/today.js': `import { readFileSync } from 'node:fs'
import { isThirsty } from './thirst.js'

const plants = JSON.parse(readFileSync(new URL('../data/plants.json', import.meta.url)))
for (const { name, bed, lastWatered } of plants)
  if (isThirsty(name, Date.parse(lastWatered), Date.now())) console.log(\`Bed \${bed}: \${name}\`)
`,
  'test/thirst.test.js': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isThirsty } from '../src/thirst.js'

const day = 86_400_000
test('a fern is thirsty after two days', () => assert.equal(isThirsty('fern', 0, 2 * day), true))
test('a cactus is patient', () => assert.equal(isThirsty('cactus', 0, 20 * day), false))
`,
}

/**
 * The first line of the table is its heading, which slice(1) drops: a text with name, pumpkin and
 * basil gives basil and pumpkin. The doubled backslashes leave a single one in the written script.
 */
const SEED_CATALOGUE: Files = {
  'README.md': `# Seed catalogue

Labels for 48 kinds of seeds, exported every night.
`,
  'package.json': packageJson('seed-catalogue', '1.2.1'),
  'seeds.csv': `name,latin,sow
basil,Ocimum basilicum,April
marigold,Tagetes erecta,March
pumpkin,Cucurbita maxima,May
`,
  'src/export.js': `import { readFileSync } from 'node:fs'

/** One label a line, sorted by name. */
export function labels(csv) {
  return csv.trim().split('\\n').slice(1).map((line) => line.split(',')[0]).sort()
}

if (process.argv[1] === import.meta.filename) console.log(labels(readFileSync('seeds.csv', 'utf8')).join('\\n'))
`,
  'test/export.test.js': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { labels } from '../src/export.js'

test('labels are sorted', () => assert.deepEqual(labels('name\\npumpkin\\nbasil\\n'), ['basil', 'pumpkin']))
`,
}

const BACKUP_SCRIPTS: Files = {
  'README.md': `# Backup scripts

Copies the photo archive to the second disk and says what is missing there.
`,
  'package.json': packageJson('backup-scripts', '0.1.0'),
  'src/missing.js': `/** Names that the copy lacks. */
export const missing = (source, copy) => source.filter((name) => !copy.includes(name))
`,
  'test/missing.test.js': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { missing } from '../src/missing.js'

test('finds what the copy lacks', () => assert.deepEqual(missing(['a', 'b'], ['a']), ['b']))
`,
}

export const PROJECTS = {
  'garden-diary': GARDEN_DIARY,
  'seed-catalogue': SEED_CATALOGUE,
  'backup-scripts': BACKUP_SCRIPTS,
}
export type ProjectName = keyof typeof PROJECTS

/** Small real projects under git. One that is there already stays as its agents left it. */
export function createProject({ disk, sampleFiles, beginRepository }: Machine, home: string, name: ProjectName): void {
  const folder = join(home, name)
  // Several tasks name the same project, so this is called more than once for a folder; the first
  // call fills it and the later ones end here.
  if (disk.stat(folder)) return
  // Works on a copy, because the sample files added below would otherwise stay in the shared
  // constant.
  const files: Files = { ...PROJECTS[name] }
  // A machine without sample files adds nothing. One called a.jpg would land in to-save/a.jpg.
  if (name === 'backup-scripts')
    for (const [path, file] of Object.entries(sampleFiles?.() ?? {})) files[`to-save/${path}`] = file
  for (const [path, text] of Object.entries(files)) disk.writeNow(join(folder, path), text)
  // Comes after the writes, so that the files are there when the repository begins. A machine that
  // cannot begin one still gets the plain folder.
  beginRepository?.(folder, `Start ${name}`)
}

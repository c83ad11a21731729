import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Complaint, root, run } from './toolchain.mjs'

const SOURCES = [
  'apps/mobile/app',
  'apps/mobile/src',
  'apps/mobile/assets',
  'packages/tamber-shared/src',
  'apps/mobile/app.config.ts',
  'package-lock.json',
]

function fingerprint() {
  const hash = createHash('sha256')
  const visit = (path) => {
    const entry = statSync(path, { throwIfNoEntry: false })
    if (!entry) return
    if (entry.isDirectory()) for (const name of readdirSync(path).sort()) visit(join(path, name))
    else hash.update(`${path} ${entry.size} ${entry.mtimeMs}\n`)
  }
  for (const source of SOURCES) visit(join(root, source))
  return hash.digest('hex')
}

export async function exportApp(platform, folder) {
  return run('expo', ['export', '--platform', platform, '--output-dir', folder], { cwd: join(root, 'apps/mobile') })
}

/** Builds the browser's app into the folder, unless it stands there from the same sources. */
export async function buildWebApp(folder) {
  const stamp = join(folder, '.sources')
  const sources = fingerprint()
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === sources) return
  console.log('Building the app …')
  const { code, output } = await exportApp('web', folder)
  if (code !== 0) throw new Complaint(`The app could not be built.\n${output}`)
  writeFileSync(stamp, sources)
}

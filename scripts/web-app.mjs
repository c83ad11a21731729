import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { Complaint, root, run } from './toolchain.mjs'

const SOURCES = [
  'apps/mobile/app',
  'apps/mobile/src',
  'apps/mobile/assets',
  'apps/mobile/public',
  'apps/mobile/app.config.ts',
  'packages/tamber-shared/src',
  'package-lock.json',
]
const KEPT_BUILDS = 3

function fingerprint(routes) {
  const hash = createHash('sha256')
  const visit = (path) => {
    const entry = statSync(join(root, path), { throwIfNoEntry: false })
    if (entry?.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) visit(join(path, name))
    else if (entry && !/\.(test|bench)\.tsx?$/.test(path)) hash.update(path).update(readFileSync(join(root, path)))
  }
  for (const source of routes ? [...SOURCES, `apps/mobile/${routes}`] : SOURCES) visit(source)
  return hash.digest('hex').slice(0, 16)
}

export function exportApp(platform, folder, extraEnv = {}) {
  return run('expo', ['export', '--platform', platform, '--output-dir', folder], {
    cwd: join(root, 'apps/mobile'),
    // The browser's app talks to whoever serves it, whatever this shell was used for before.
    extraEnv: platform === 'web' ? { EXPO_PUBLIC_SERVICE_ORIGIN: '', ...extraEnv } : extraEnv,
  })
}

/**
 * The folder with the browser's app, built unless it stands there from the same sources. Another folder of routes than
 * the app's own makes another app of the same stack.
 */
export async function buildWebApp(routes = '') {
  const builds = join(root, '.sandbox', 'web')
  const folder = join(builds, fingerprint(routes))
  if (existsSync(folder)) return folder
  console.log('Building the app …')
  mkdirSync(builds, { recursive: true })
  const unfinished = `${folder}.${process.pid}`
  const { code, output } = await exportApp('web', unfinished, routes ? { ZEPHYN_ROUTES: routes } : {})
  if (code !== 0) {
    rmSync(unfinished, { recursive: true, force: true })
    throw new Complaint(`The app could not be built.\n${output}`)
  }
  try {
    renameSync(unfinished, folder)
  } catch (error) {
    // Another start has just put the same build there.
    if (!existsSync(folder)) throw error
    rmSync(unfinished, { recursive: true, force: true })
  }
  removeOldBuilds(builds)
  return folder
}

function removeOldBuilds(builds) {
  const age = (name) => statSync(join(builds, name)).mtimeMs
  const finished = readdirSync(builds).filter((name) => /^[0-9a-f]{16}$/.test(name))
  for (const name of finished.sort((a, b) => age(b) - age(a)).slice(KEPT_BUILDS))
    rmSync(join(builds, name), { recursive: true, force: true })
}

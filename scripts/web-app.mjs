import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { joinStart } from './join-start.mjs'
import { Complaint, root, run } from './toolchain.mjs'

const SOURCES = [
  'apps/mobile/app',
  'apps/mobile/src',
  'apps/mobile/assets',
  'apps/mobile/public',
  'apps/mobile/plugins',
  'apps/mobile/app.config.ts',
  'apps/mobile/babel.config.cjs',
  'apps/mobile/metro.config.cjs',
  'packages/model-providers/src',
  'packages/tamber-shared/src',
  'package-lock.json',
  'scripts/join-start.mjs',
]
const KEPT_BUILDS = 3

function fingerprint(kind, extraSources) {
  const hash = createHash('sha256').update(kind)
  const visit = (path) => {
    const entry = statSync(join(root, path), { throwIfNoEntry: false })
    if (entry?.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) visit(join(path, name))
    else if (entry && !/\.(test|bench)\.tsx?$/.test(path)) hash.update(path).update(readFileSync(join(root, path)))
  }
  for (const source of [...SOURCES, ...extraSources]) visit(source)
  return hash.digest('hex').slice(0, 16)
}

export async function exportApp(platform, folder, extraEnv = {}, options = []) {
  const built = await run('expo', ['export', '--platform', platform, '--output-dir', folder, ...options], {
    cwd: join(root, 'apps/mobile'),
    // The browser's app talks to whoever serves it, whatever this shell was used for before.
    extraEnv: platform === 'web' ? { EXPO_PUBLIC_SERVICE_ORIGIN: '', ...extraEnv } : extraEnv,
  })
  if (platform === 'web' && built.code === 0) joinStart(folder)
  return built
}

/**
 * The folder with the browser's app, built unless it stands there from the same sources. Another folder of routes than
 * the app's own makes another app of the same stack.
 */
export function buildWebApp(routes = '') {
  const builds = join(root, '.sandbox', 'web')
  return routes
    ? buildOnce(builds, 'web', [`apps/mobile/${routes}`], { ZEPHYN_ROUTES: routes })
    : buildOnce(builds, 'web', [], {})
}

/** The settings of a build whose account, services and computer live in the app itself. */
export const ALONE = { EXPO_PUBLIC_VISUAL_MOCK: '1' }

/** The folder with the browser's app that needs nobody else. */
export const buildAppAlone = () =>
  buildOnce(join(root, '.sandbox', 'alone'), 'web alone', ['packages/computer/src'], ALONE)

/** The folder with the program for Android as a script that a phone made of Node can run. */
export function buildAndroidScript() {
  const kind = 'apps/mobile/e2e/phone/program'
  const env = {
    EXPO_OVERRIDE_METRO_CONFIG: join(root, kind, 'metro.config.mjs'),
    // The phone leads this address to the update server of the test.
    EXPO_PUBLIC_OTA_SELFHOST: '1',
    EXPO_PUBLIC_UPDATE_SERVER_URL: 'https://localhost:4790',
  }
  return buildOnce(join(root, '.sandbox', 'android'), 'android', [kind], env, ['--no-bytecode', '--no-minify'])
}

async function buildOnce(builds, platform, extraSources, extraEnv, options) {
  const folder = join(builds, fingerprint(platform, extraSources))
  if (existsSync(folder)) return folder
  console.log('Building the app …')
  mkdirSync(builds, { recursive: true })
  const unfinished = `${folder}.${process.pid}`
  try {
    const { code, output } = await exportApp(platform.split(' ')[0], unfinished, extraEnv, options)
    if (code !== 0) throw new Complaint(`The app could not be built.\n${output}`)
    renameSync(unfinished, folder)
  } catch (error) {
    rmSync(unfinished, { recursive: true, force: true })
    // Unless another start has just put the same build there.
    if (!existsSync(folder)) throw error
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

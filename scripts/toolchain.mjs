// What every script needs. Runs on Node 20 with nothing installed.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))
const modules = join(root, 'node_modules')
const installedStamp = join(modules, '.installed')

/** The project's own tools first, with the Node version that they need. */
export const env = {
  ...process.env,
  PATH: [join(modules, 'node', 'bin'), join(modules, '.bin'), process.env.PATH].join(delimiter),
  EXPO_OFFLINE: '1',
  EXPO_NO_TELEMETRY: '1',
  CI: '1',
  NO_COLOR: '1',
}

export class Complaint extends Error {}

/** Ends the script with one clear sentence instead of a stack. */
export async function main(work) {
  try {
    await work()
  } catch (error) {
    console.error(error instanceof Complaint ? error.message : error)
    process.exit(1)
  }
}

export function install() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8')
  if (existsSync(installedStamp) && readFileSync(installedStamp, 'utf8') === lock) return
  console.log('Installing the packages …')
  const { status } = spawnSync('npm', ['ci', '--loglevel=error', '--no-fund', '--no-audit'], {
    cwd: root,
    stdio: 'inherit',
  })
  if (status !== 0) throw new Complaint('The packages could not be installed; npm says why above.')
  writeFileSync(installedStamp, lock)
}

/** Resolves to the exit code and the joined output; `inherit` shows it while it comes. */
export function run(command, args, { cwd = root, inherit = false, extraEnv = {} } = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd,
      env: { ...env, ...extraEnv },
      stdio: inherit ? 'inherit' : ['ignore', 'pipe', 'pipe'],
    })
    let output = ''
    child.stdout?.on('data', (data) => (output += data))
    child.stderr?.on('data', (data) => (output += data))
    child.on('error', reject)
    child.on('close', (code) => resolve({ code: code ?? 1, output }))
  })
}

/** Starts a program that runs until the script ends, and ends with it. */
export function serve(command, args, { cwd = root, extraEnv = {} } = {}) {
  const child = spawn(command, args, { cwd, env: { ...env, ...extraEnv }, stdio: 'inherit' })
  const end = () => child.kill('SIGTERM')
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, end)
  process.on('exit', end)
  return new Promise((resolve) => child.on('close', (code) => resolve(code ?? 0)))
}

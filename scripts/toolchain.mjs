// What every script needs. Runs on Node 20 with nothing installed.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { constants } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { alone } from './alone.mjs'

export const root = fileURLToPath(new URL('..', import.meta.url))
const modules = join(root, 'node_modules')
const ownNode = join(modules, 'node', 'bin', 'node')

/** The project's own tools first, with the Node version that they need. */
export const env = {
  ...process.env,
  PATH: [join(modules, 'node', 'bin'), join(modules, '.bin'), process.env.PATH].join(delimiter),
  EXPO_OFFLINE: '1',
  EXPO_NO_TELEMETRY: '1',
  CI: '1',
}

export class Complaint extends Error {}

/** Ends the script with one clear sentence instead of a stack. */
export async function main(work) {
  passSignalsOn()
  try {
    await work()
  } catch (error) {
    if (interruption === null) console.error(error instanceof Complaint ? error.message : error)
    process.exitCode = 1
  }
  // What was told to end may still be tidying up.
  const patience = performance.now() + 5_000
  while (running.size > 0 && interruption !== null && performance.now() < patience) await sleep(50)
  // A shell tells a program that was stopped from one that failed by this number.
  if (interruption !== null && process.exitCode) process.exitCode = 128 + constants.signals[interruption]
  process.exit()
}

function isInstalled() {
  const read = (path) => JSON.parse(readFileSync(path, 'utf8')).packages
  try {
    const present = read(join(modules, '.package-lock.json'))
    const wanted = Object.entries(read(join(root, 'package-lock.json')))
    return (
      existsSync(ownNode) &&
      wanted.every(([path, { version, link, optional, devOptional }]) => {
        const isThere = !path.includes('node_modules/') || link || present[path]?.version === version
        return isThere || ((optional || devOptional) && !present[path])
      })
    )
  } catch {
    return false
  }
}

export async function install() {
  if (isInstalled()) return
  await alone('install', () => {
    if (isInstalled()) return
    console.log('Installing the packages …')
    // `ci` starts from an empty folder, under the feet of whoever works with it; `install` adds what is missing.
    const command = existsSync(modules) ? 'install' : 'ci'
    const options = ['--loglevel=error', '--no-fund', '--no-audit']
    const { status } = spawnSync('npm', [command, ...options], { cwd: root, stdio: 'inherit' })
    if (status !== 0) throw new Complaint('The packages could not be installed; npm says why above.')
  })
}

// Each program leads a group of its own, so that its children end with it and a Ctrl-C reaches it once.
const running = new Set()
let interruption = null

function endAll(signal) {
  for (const child of running) {
    try {
      process.kill(-child.pid, signal)
    } catch {
      // It has just ended.
    }
  }
}
function passSignalsOn() {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      interruption ??= signal
      if (running.size === 0) process.exit(128 + constants.signals[signal])
      endAll(signal)
    })
  }
  process.on('exit', () => endAll('SIGTERM'))
}

function start(command, args, { cwd = root, extraEnv = {} }, stdio) {
  if (interruption !== null) throw new Complaint('Interrupted.')
  const child = spawn(command, args, { cwd, env: { ...env, ...extraEnv }, stdio, detached: true })
  const ended = new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('close', (code) => resolve(code ?? 1))
  })
  running.add(child)
  return { child, ended: ended.finally(() => running.delete(child)) }
}

/** Resolves to the exit code and the joined output. A program that takes longer than `limitMs` is ended. */
export async function run(command, args, { limitMs = 20 * 60_000, ...options } = {}) {
  const extraEnv = { NO_COLOR: '1', ...options.extraEnv }
  const { child, ended } = start(command, args, { ...options, extraEnv }, ['ignore', 'pipe', 'pipe'])
  let output = ''
  child.stdout.setEncoding('utf8').on('data', (text) => (output += text))
  child.stderr.setEncoding('utf8').on('data', (text) => (output += text))
  const limit = setTimeout(() => {
    output += `\n${command} was ended: it took longer than ${limitMs / 60_000} minutes.`
    process.kill(-child.pid, 'SIGKILL')
  }, limitMs)
  const code = await ended.finally(() => clearTimeout(limit))
  if (interruption !== null) throw new Complaint('Interrupted.')
  return { code, output }
}

/** Runs a program that speaks for itself; resolves to its exit code. */
export function serve(command, args, options = {}) {
  return start(command, args, options, ['ignore', 'inherit', 'inherit']).ended
}

/*
 * Runs one shell command and answers with its output, standard and error streams mixed as they
 * arrive. A failed start, a timeout and an abort also end as an answer marked failed.
 */
import { spawn } from 'node:child_process'
import type { Machine } from '../machine.ts'

const TIMEOUT_MS = 20_000
const MAX_OUTPUT_LENGTH = 200_000

export const runCommand: NonNullable<Machine['run']> = (command, { cwd, home }, signal) =>
  new Promise((done) => {
    // Settings and passwords of the sandbox are no business of the project's scripts.
    const env = { PATH: process.env.PATH, HOME: home, LANG: 'C.UTF-8', NODE_ENV: 'development' } as const
    // Detached makes the shell lead its own process group, so that the negative pid in kill also
    // reaches what it started.
    const child = spawn('/bin/sh', ['-c', command], { cwd, env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] })
    let output = ''
    const collect = (data: Buffer) => {
      // Past the limit data is still read but dropped; a full pipe would stall the command.
      if (output.length < MAX_OUTPUT_LENGTH) output += data.toString()
    }
    const kill = () => {
      try {
        process.kill(-(child.pid as number), 'SIGKILL')
      } catch {
        // It has ended by itself.
      }
    }
    const timer = setTimeout(kill, TIMEOUT_MS)
    signal.addEventListener('abort', kill, { once: true })
    const end = (failed: boolean, text = output.trimEnd()) => {
      clearTimeout(timer)
      signal.removeEventListener('abort', kill)
      done({ output: text || '(no output)', failed })
    }
    child.stdout.on('data', collect)
    child.stderr.on('data', collect)
    child.on('error', (error) => end(true, error.message))
    // A killed command has null for its code and so counts as failed.
    child.on('close', (code) => end(code !== 0))
  })

import { execFile } from 'node:child_process'
import type { RunGit } from '../types.ts'

const TIMEOUT_MS = 20_000

/** This machine's git, without the settings of whoever runs the sandbox. */
export const runGit: RunGit = (args, cwd) =>
  new Promise((resolve) => {
    const env = { PATH: process.env.PATH, HOME: cwd, LANG: 'C', GIT_CONFIG_NOSYSTEM: '1', NODE_ENV: undefined } as never
    execFile('git', args, { cwd, env, timeout: TIMEOUT_MS }, (error, stdout, stderr) =>
      resolve({ failed: error !== null, output: error ? stderr || String(error) : stdout }),
    )
  })

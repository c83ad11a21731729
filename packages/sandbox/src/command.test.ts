/*
 * Runs the program in child processes and checks what a caller sees: the `ready` line, errors of
 * one line, exit codes and the end by signal. The first process stays up meanwhile, as another
 * must find its port taken.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const program = fileURLToPath(new URL('./testing/echo-main.ts', import.meta.url))
function run(...args: string[]) {
  const child = spawn(process.execPath, ['--disable-warning=ExperimentalWarning', program, ...args])
  const printed = { out: '', error: '' }
  child.stdout.on('data', (data) => {
    printed.out += data
  })
  child.stderr.on('data', (data) => {
    printed.error += data
  })
  // `close` comes after the output streams have ended, unlike `exit`, so `printed` is complete.
  return { child, printed, ended: once(child, 'close').then(([code]) => code as number) }
}

test('says where it listens, ends with a signal, and refuses in one sentence what it cannot do', async () => {
  const first = run('--port', '0')
  while (!first.printed.out.includes('ready ')) await once(first.child.stdout, 'data')
  const port = /^ready http:\/\/localhost:(\d+)$/m.exec(first.printed.out)?.[1] ?? ''
  const refused = [run('--port', port), run('--prot', '1'), run('--port', '70000')]
  // 1 for the taken port, 2 for wrong usage.
  expect(await Promise.all(refused.map(({ ended }) => ended))).toEqual([1, 2, 2])
  for (const { printed } of refused) expect(printed.error.trim().split('\n')).toHaveLength(1)
  first.child.kill('SIGTERM')
  expect(await first.ended).toBe(0)
})

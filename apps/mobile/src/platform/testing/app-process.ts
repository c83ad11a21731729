import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

export interface AppProcess {
  /** The lines that it has printed so far. */
  readonly lines: readonly string[]
  /** Resolves when so many lines stand there. */
  printed(count: number): Promise<void>
  /** Ends it at once, wherever it is. */
  kill(): Promise<void>
  /** Resolves when it has ended by itself; rejects with what it complained about. */
  finished(): Promise<readonly string[]>
}

/** Runs a piece of the app's logic as a process of its own that keeps its storage and files in `stateDir`. */
export function startAppProcess(code: string, stateDir: string): AppProcess {
  const hooks = fileURLToPath(new URL('./app-modules.mjs', import.meta.url))
  const options = ['--disable-warning=ExperimentalWarning', '--import', hooks, '--input-type=module-typescript']
  const child = spawn(process.execPath, [...options, '--eval', code], {
    cwd: fileURLToPath(new URL('.', import.meta.url)),
    env: { ...process.env, ZEPHYN_STATE_DIR: stateDir },
  })
  const lines: string[] = []
  const waiting = new Set<() => void>()
  let rest = ''
  let complaint = ''
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    const parts = (rest + text).split('\n')
    rest = parts.pop() ?? ''
    lines.push(...parts)
    for (const check of [...waiting]) check()
  })
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaint += text
  })
  const ended = new Promise<number | null>((resolve) => child.on('close', resolve))
  return {
    lines,
    printed: (count) =>
      new Promise((resolve, reject) => {
        const check = () => {
          if (lines.length < count) return
          waiting.delete(check)
          resolve()
        }
        waiting.add(check)
        check()
        ended.then(() => reject(new Error(`It ended after ${lines.length} lines. ${complaint}`)))
      }),
    async kill() {
      child.kill('SIGKILL')
      await ended
    },
    async finished() {
      const code = await ended
      if (code !== 0) throw new Error(complaint || `It ended with ${code}`)
      return lines
    },
  }
}

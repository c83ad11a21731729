import { type ChildProcess, fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { HostScreen } from 'computer/remote-desktop/host-screen'

const PROGRAM = fileURLToPath(new URL('screen-main.ts', import.meta.url))

interface Answer {
  id: number
  result?: unknown
  error?: string
}

/**
 * The drawn screen in a process of its own, which begins when somebody looks: drawing and encoding would otherwise hold
 * up the computers of this one, and an end of the video library takes its whole process along.
 */
export function openScreenProcess(folder: string, password: string): HostScreen {
  const waiting = new Map<number, { resolve: (result: unknown) => void; reject: (error: Error) => void }>()
  let child: ChildProcess | null = null
  let calls = 0

  function start(): ChildProcess {
    const started = fork(PROGRAM, [folder, password], {
      execArgv: ['--disable-warning=ExperimentalWarning'],
      // As JSON, what was left out would arrive as null.
      serialization: 'advanced',
    })
    started.on('message', ({ id, result, error }: Answer) => {
      const call = waiting.get(id)
      waiting.delete(id)
      if (error === undefined) call?.resolve(result)
      else call?.reject(new Error(error))
    })
    started.on('exit', () => {
      if (child === started) child = null
      for (const call of waiting.values()) call.reject(new Error('The screen is gone'))
      waiting.clear()
    })
    return started
  }
  const call = (name: string, args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      child ??= start()
      calls += 1
      waiting.set(calls, { resolve, reject })
      child.send({ id: calls, name, args })
    })

  return new Proxy({} as HostScreen, {
    get(_, name) {
      if (name === 'close') return () => child?.disconnect()
      return (...args: unknown[]) => call(String(name), args)
    },
  })
}

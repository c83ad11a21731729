import type { BeginPlugin, PluginComputer, PluginProgram } from './program.ts'
import { type CallMessage, TwoWayCalls } from './two-way-calls.ts'

/** Runs the program of one plugin on messages alone. Returns what takes those of its computer. */
export function runPluginProgram(
  begin: BeginPlugin,
  send: (message: CallMessage) => void,
): (message: CallMessage) => void {
  let program: PluginProgram = {}
  let kept: Record<string, unknown> = {}
  const calls = new TwoWayCalls(send, (name, args) => {
    if (name === 'begin') {
      kept = args[0] as Record<string, unknown>
      program = begin(computer)
      return null
    }
    const operation = program[name as keyof PluginProgram] as ((...args: unknown[]) => unknown) | undefined
    if (!operation) throw new Error(`The plugin has no ${name}`)
    return operation.apply(program, args)
  })
  const tell = (name: string, ...args: unknown[]) => void calls.call(name, ...args).catch(() => undefined)
  const computer: PluginComputer = {
    kept: <Value>(name: string, fallback: Value) => (Object.hasOwn(kept, name) ? (kept[name] as Value) : fallback),
    keep(name, value) {
      kept[name] = value
      tell('keep', name, value)
    },
    setAtWork: (isAtWork) => tell('setAtWork', isAtWork),
    cardChanged: (cardId) => tell('cardChanged', cardId),
    send: (channel, data) => tell('send', channel, data),
    notify: (text) => tell('notify', text),
    markUnread: () => tell('markUnread'),
    ask: (pageId, question) => calls.call('ask', pageId, question),
    writeFile: async (path, text) => void (await calls.call('writeFile', path, text)),
    keepPicture: async (base64, extension) => String(await calls.call('keepPicture', base64, extension)),
  }
  return (message) => void calls.take(message)
}

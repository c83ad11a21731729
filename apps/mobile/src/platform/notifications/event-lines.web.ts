import { sleep, systemClock } from 'tamber-shared/clock'
import { NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS } from 'tamber-shared/notifications'

const FIRST_PAUSE_MS = 1_000
const LONGEST_PAUSE_MS = 60_000

interface EventLines {
  /** Asks anew for each connection. */
  open(signal: AbortSignal): Promise<Response>
  take(line: string): Promise<void>
}
type Outcome = 'ended' | 'refused' | 'not-offered'

/** Follows the stream until it ends. The service may no longer take the caller, or have no such stream at all. */
async function followOnce({ open, take }: EventLines, signal: AbortSignal, onLife: () => void): Promise<Outcome> {
  const response = await open(signal)
  if (response.status === 401 || response.status === 403) return 'refused'
  if (response.status === 404 || response.status === 405) return 'not-offered'
  if (!response.ok || !response.body) throw new Error(`The notifications were refused (${response.status})`)
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    onLife()
    const lines = (rest + part.value).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) await take(line)
  }
  return 'ended'
}

/** Listens for as long as the service lets it, over as many connections as it takes. */
export async function followEventLines(lines: EventLines, signal: AbortSignal): Promise<'over' | 'refused'> {
  let pause = FIRST_PAUSE_MS
  while (!signal.aborted) {
    // A connection that died without a word ends when its signs of life do.
    const silence = new AbortController()
    const give = () => setTimeout(() => silence.abort(), NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS * 2)
    let timer = give()
    const onLife = () => {
      clearTimeout(timer)
      timer = give()
      pause = FIRST_PAUSE_MS
    }
    const either = AbortSignal.any([signal, silence.signal])
    const outcome = await followOnce(lines, either, onLife).catch(() => 'ended' as const)
    clearTimeout(timer)
    if (outcome === 'refused') return 'refused'
    if (outcome === 'not-offered') return 'over'
    await sleep(pause, systemClock, signal)
    pause = Math.min(pause * 2, LONGEST_PAUSE_MS)
  }
  return 'over'
}

import type { Clock } from 'tamber-shared/clock'

/** What the sandbox would send by e-mail, text message or push: shown in its console and to tests, never really sent. */
export interface SentMessage {
  to: string
  kind: 'code' | 'notification'
  text: string
  at: number
}

export interface Outbox {
  send(to: string, kind: SentMessage['kind'], text: string): void
  /** Newest first. */
  list(to?: string): SentMessage[]
}

const KEPT = 200

export function createOutbox(clock: Clock, print: (line: string) => void): Outbox {
  const sent: SentMessage[] = []
  return {
    send(to, kind, text) {
      sent.unshift({ to, kind, text, at: clock.now() })
      sent.length = Math.min(sent.length, KEPT)
      print(kind === 'code' ? `code for ${to}: ${text}` : `notification for ${to}: ${text}`)
    },
    list: (to) => (to === undefined ? sent : sent.filter((message) => message.to === to)),
  }
}

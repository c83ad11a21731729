import type { Clock } from 'tamber-shared/clock'
import type { NotificationEvent } from 'tamber-shared/notifications'

/** What the sandbox would send by e-mail, text message or push: shown in its console and to tests, never really sent. */
export interface SentMessage {
  to: string
  kind: 'code' | 'notification'
  text: string
  at: number
}
/** What a push service would bring to the phone with this token. */
export interface SentPush {
  token: string
  event: NotificationEvent
}

export interface Outbox {
  send(to: string, kind: SentMessage['kind'], text: string): void
  push(to: string, token: string, event: NotificationEvent): void
  /** Newest first. */
  list(to?: string): SentMessage[]
  /** Those for a token since the last call, in order. */
  takePushes(token: string): NotificationEvent[]
}

const KEPT = 200

export function createOutbox(clock: Clock, print: (line: string) => void): Outbox {
  const sent: SentMessage[] = []
  let pushes: SentPush[] = []
  const send: Outbox['send'] = (to, kind, text) => {
    sent.unshift({ to, kind, text, at: clock.now() })
    sent.length = Math.min(sent.length, KEPT)
    print(kind === 'code' ? `code for ${to}: ${text}` : `notification for ${to}: ${text}`)
  }
  return {
    send,
    push(to, token, event) {
      pushes = [...pushes.slice(1 - KEPT), { token, event }]
      if (event.deepLink) send(to, 'notification', `${event.title}: ${event.body} (${event.deepLink})`)
    },
    list: (to) => (to === undefined ? sent : sent.filter((message) => message.to === to)),
    takePushes(token) {
      const own = pushes.filter((push) => push.token === token)
      pushes = pushes.filter((push) => push.token !== token)
      return own.map(({ event }) => event)
    },
  }
}

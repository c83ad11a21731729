import type { NotificationEvent } from 'tamber-shared/notifications'
import type { Handler } from '../../server/router.ts'
import { textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Identity } from '../sign-in/identity.ts'
import { createNotificationStreams } from './notification-streams.ts'

const migrations = (table: string) => [
  `CREATE TABLE ${table} (
     account_id TEXT NOT NULL, device_id TEXT NOT NULL, token TEXT NOT NULL, provider TEXT NOT NULL,
     PRIMARY KEY (account_id, device_id)) STRICT`,
  `ALTER TABLE ${table} ADD COLUMN language TEXT NOT NULL DEFAULT 'en';
   ALTER TABLE ${table} ADD COLUMN preview INTEGER NOT NULL DEFAULT 1`,
]
/** A tab that was away hears what it missed, but no old stories. */
const MISSED_MS = 5 * 60_000
const MAX_MISSED = 200

interface TokenRow {
  device_id: string
  token: string
  language: string
  preview: number
}
/** The notification as one device is to read it. */
export type NotificationFor = (language: string, hasPreview: boolean) => Omit<NotificationEvent, 'id'>
interface News {
  id: string
  accountId: string
  at: number
  eventFor: NotificationFor
}
interface Sending {
  accountId: string
  eventFor: NotificationFor
  /** Without it: to all devices of the account. */
  reaches?: (deviceId: string) => boolean
  /** Also for a tab that was away for a moment. */
  isKept: boolean
}

/**
 * The way of one service to the devices that want its notifications. No push service is reached from here: what it would
 * deliver ends in the sandbox's outbox, for people and tests.
 */
export function createNotificationDelivery(state: State, identity: Identity, table: string) {
  state.migrate(table.replaceAll('_', '-'), migrations(table))
  const streams = createNotificationStreams()
  let recent: News[] = []
  let number = 0
  const eventOf = ({ id, eventFor }: News, language: string, hasPreview: boolean): NotificationEvent => ({
    id,
    ...eventFor(language, hasPreview),
  })

  const register: Handler = (request) => {
    const { account, deviceId } = identity.caller(request)
    const token = textField(request.body, 'token', 512)
    const provider = textField(request.body, 'provider', 32)
    const language = String(request.headers['accept-language'] ?? 'en').split(/[,;]/)[0] ?? 'en'
    const preview = Number(request.body.preview !== false)
    const row = [account.id, deviceId, token, provider, language, preview]
    state.run(`INSERT OR REPLACE INTO ${table} VALUES (?, ?, ?, ?, ?, ?)`, ...row)
    return {}
  }
  const unregister: Handler = (request) => {
    const { account, deviceId } = identity.caller(request)
    state.run(`DELETE FROM ${table} WHERE account_id = ? AND device_id = ?`, account.id, deviceId)
    return {}
  }
  const listen: Handler = (request) => {
    const { account, deviceId, session } = identity.caller(request)
    const { searchParams } = request.url
    const language = searchParams.get('language') ?? 'en'
    const preview = searchParams.get('preview') !== '0'
    const after = searchParams.get('after')
    const since = identity.clock.now() - MISSED_MS
    const missed = recent.filter(
      (news) => news.accountId === account.id && news.at > since && after !== null && news.id > after,
    )
    return streams.open(
      { accountId: account.id, deviceId, sessionId: session.id, language, preview },
      missed.map((news) => eventOf(news, language, preview)),
    )
  }

  return {
    ...{ register, unregister, listen },
    /** To how many devices it went. */
    send({ accountId, eventFor, reaches = () => true, isKept }: Sending): number {
      const now = identity.clock.now()
      number += 1
      // In the order of their texts, also after a restart.
      const news = { id: `${now}-${String(number).padStart(9, '0')}`, accountId, at: now, eventFor }
      if (isKept) recent = [...recent.slice(1 - MAX_MISSED), news]
      const receivers = state
        .all<TokenRow>(`SELECT device_id, token, language, preview FROM ${table} WHERE account_id = ?`, accountId)
        .filter((row) => reaches(row.device_id))
      for (const { device_id, token, language, preview } of receivers)
        identity.outbox.push(device_id, token, eventOf(news, language, preview === 1))
      const listeners = streams.owners().filter((owner) => owner.accountId === accountId && reaches(owner.deviceId))
      streams.send(
        (owner) => listeners.includes(owner),
        ({ language, preview }) => eventOf(news, language, preview),
      )
      return receivers.length + listeners.length
    },
    endSession: (ended: string) => streams.end(({ sessionId }) => sessionId === ended),
  }
}

/*
 * Supplies what surrounds a companion's move: the shared CompanionMoves of the signed-in account,
 * a reader that asks the chat service for a home, the record a move starts from, and an alert
 * about where the companion ended up. The caller makes the record, has the shared object carry it
 * out with that reader, and passes the home it finds to the alert. Only `opened` lasts between
 * calls.
 */
import { getMobileAuthOwner } from '@/auth/auth-owner'
import type { ChatAccount } from '@/chat/client/chat-account'
import { i18n } from '@/i18n/i18n'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { asRecord } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import { randomUuid } from '@/platform/device/crypto'
import { peekCachedCloudHome } from '@/resources/cached-chat'
import { conversationSessionId } from '@/resources/remote-collection-rows'
import { cachedBotItem } from '@/resources/remote-resource-snapshot'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { keptRequest } from '../../kept-request'
import { type CompanionMove, CompanionMoves, type FoundHome, type ReadHome, readMoves } from './companion-moves'

/**
 * A single slot, not a map: after signing in as A, then B, then A again, the third look builds a
 * new object for A.
 */
let opened: { accountKey: string; moves: CompanionMoves } | null = null

/** Those of the account that is signed in: whoever looks sees the same. */
export function companionMoves(): CompanionMoves {
  // Read on each call, so a change of account takes effect at the next look; a reference held from
  // before still belongs to the old account.
  const { accountKey } = getMobileAuthOwner()
  if (opened?.accountKey !== accountKey)
    opened = { accountKey, moves: new CompanionMoves(keptRequest('cloud-moves', '', readMoves)) }
  return opened.moves
}

/** Asks the chat service, which knows it while every computer is off. */
export const homeReaderOf =
  ({ client }: Pick<ChatAccount, 'client'>): ReadHome =>
  async (botId) => {
    const actors = await client.actors()
    // A companion that is not listed gives undefined, while a failed request rejects; callers can
    // tell the two apart.
    return actors.find(({ kind, externalId }) => kind === 'bot' && externalId === botId)?.homeDeviceId
  }

/** A move as it is about to begin. `limitMs`: how long somebody may work on the request. */
export function newCompanionMove(
  { userId }: Pick<ChatAccount, 'userId'>,
  companion: Pick<CompanionMove, 'botId' | 'name' | 'from' | 'to'>,
  limitMs: number,
): CompanionMove {
  const { botId, from } = companion
  const item = cachedBotItem(userId, 'teammates', from.deviceId, botId)
  // The cached teammate entry comes first, the session list is searched only when that gives no
  // id, and null remains when neither knows the conversation.
  const conversationId = (item && conversationSessionId({ item })) ?? listedConversation(from.deviceId, botId)
  return { ...companion, id: randomUuid(), conversationId, sentAt: Date.now(), limitMs }
}

/**
 * Computer, bot and role must all fit. Without the role, another session of the same companion
 * could be taken for its conversation.
 */
function listedConversation(deviceId: string, botId: string): string | null {
  const isIt = ({ deviceLinkDeviceId, companion }: RemoteSession) => {
    const { id, role } = asRecord(companion) ?? {}
    return deviceLinkDeviceId === deviceId && id === botId && role === 'conversation'
  }
  return remoteSessionStore.getSessions().find(isIt)?.id ?? null
}

/** For the user who no longer has the screen before them on which they began the move. */
export function tellWhereItLives(
  { userId, realm }: Pick<ChatAccount, 'userId' | 'realm'>,
  { name, from, to }: CompanionMove,
  home: NonNullable<FoundHome>,
): void {
  const nameOf = (deviceId: string) => {
    const names = new Map(peekCachedCloudHome(userId, realm)?.deviceNames)
    return deviceDisplayName(deviceId, names.get(deviceId) ?? '')
  }
  // Sent from A to B: 'moved' names B, 'stayed' names A, and any other kind looks up the name of
  // the home that was found.
  const place =
    home.kind === 'moved' ? to : home.kind === 'stayed' ? from : { name: nameOf(home.homeDeviceId ?? ''), deviceId: '' }
  const text = home.kind === 'stayed' ? 'stayedOn' : 'livesOn'
  showAlert({
    title: name,
    message: i18n.t(`devices.cloudCompanion.${text}`, { name, device: place.name || nameOf(place.deviceId) }),
  })
}

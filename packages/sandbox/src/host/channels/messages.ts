/*
 * Reads the messages of a session, either the latest page or the rows around one message. Sessions
 * are checked through knownSession and limits through wholeNumber, so bad arguments are refused
 * before any rows are cut.
 */
import { fields, knownSession, text, wholeNumber } from '../arguments.ts'
import type { ChannelGroup } from '../channel.ts'
import { Refusal, unknownId } from '../refusal.ts'
import type { StoredMessage } from '../store.ts'

export const messageChannels: ChannelGroup = (desktop) => {
  const around = (sessionId: unknown, radius: number, isIt: (row: StoredMessage) => boolean) => {
    const rows = desktop.store.messages(knownSession(desktop, sessionId).id)
    const at = rows.findIndex(isIt)
    if (at < 0) throw unknownId('message')
    // Without the lower bound, a negative start would count from the end of the list. For row 3
    // and radius 20 this gives the rows 0 to 23.
    return rows.slice(Math.max(0, at - radius), at + radius + 1)
  }
  return {
    'local-db:messages:list': ([id, options]) => {
      const { limit, before } = fields(options ?? {}, 'options')
      // An absent limit means 20, while null is refused; for before, null counts as absent.
      const most = limit === undefined ? 20 : wholeNumber(limit, 'limit', 1, 500)
      const from = before === undefined || before === null ? undefined : text(before, 'before')
      return desktop.store.latestMessages(knownSession(desktop, id).id, most, from)
    },
    'local-db:messages:around': ([id, messageId, options]) =>
      around(id, wholeNumber(fields(options ?? {}).radius ?? 20, 'radius', 0, 200), (row) => row.id === messageId),
    'local-db:messages:around-client-id': ([id, clientId, options]) =>
      around(id, wholeNumber(fields(options ?? {}).radius ?? 20, 'radius', 0, 200), (row) => row.clientId === clientId),
    // Phones then read the plain list.
    'local-db:messages:view': () => {
      throw new Refusal('UNSUPPORTED_CAPABILITY', 'This computer has no history view')
    },
  }
}

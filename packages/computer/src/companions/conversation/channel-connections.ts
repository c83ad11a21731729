import { asRecord } from 'tamber-shared/read-record'
import type { RemoteActionInvokeRequest } from 'tamber-shared/remote-resource-requests'
import { fields, text } from '../../channels/arguments.ts'
import type { HostStore } from '../../data/store.ts'
import { unknownId } from '../../refusal.ts'

export const MANAGE_COMPANIONS = 'management:settings'

/** The garden club reaches Fern by a messaging service. */
const CONNECTIONS = [
  { id: 'garden-club', botId: 'fern', service: 'lark', channel: 'Lark', identity: { username: 'Garden club' } },
]
/** What each operation answers; a name that isn't here belongs to a newer program. */
const OPERATIONS: Record<string, (store: HostStore, args: unknown) => object> = {
  caps: () => ({ ops: Object.keys(OPERATIONS) }),
  'channels.im.list': () => ({ connections: CONNECTIONS }),
  'channels.im.listLanes': (store, args) => {
    const connectionId = text(fields(args, 'args').id, 'The connection')
    const own = store.sessions().filter(({ companion }) => asRecord(companion)?.connection === connectionId)
    return { lanes: own.map(({ id, title }) => ({ sessionId: id, name: title })) }
  },
}

/** Settings of companions that phones read beside their forms. */
export function manageCompanions(store: HostStore, { input }: RemoteActionInvokeRequest): object {
  const { op, args } = fields(input, 'input')
  const operation = typeof op === 'string' && Object.hasOwn(OPERATIONS, op) ? OPERATIONS[op] : undefined
  if (!operation) throw unknownId('operation')
  return { effects: [], result: { ok: true, value: operation(store, args) } }
}

import { HOST } from 'tamber-shared/channels'
import { asRecord } from '@/lib/read-record'
import type { SourceInvoke } from '../references/session-reference-types'
import type { OutboxRecord } from './outbox-record'

/** What an input that is bound to a remote resource reads of it. */
export interface BoundResource {
  ref: { collectionId: string; kind: string; id: string }
  blocks: readonly { id?: string; primitive: string; data?: unknown }[]
  links: readonly { rel: string; target?: unknown }[]
}

const changed = (what: string) => new Error(`[PRECONDITION_FAILED] Resource ${what}`)

/** The input goes out only while its resource is the same, ready, and still talks through this session. */
export async function validateOutboxResourceBinding(
  invoke: SourceInvoke,
  readResource: (ref: BoundResource['ref']) => Promise<BoundResource>,
  deviceId: string,
  sessionId: string,
  expected: NonNullable<OutboxRecord['resourceRef']>,
): Promise<void> {
  const { ref, blocks, links } = await readResource(expected)
  if (ref.collectionId !== expected.collectionId || ref.kind !== expected.kind || ref.id !== expected.id)
    throw changed('identity changed')
  const invitation = blocks.find(({ id, primitive }) => id === 'invitation' && primitive === 'status')
  const stage = asRecord(invitation?.data)?.stage
  if (stage === 'failed') throw changed('preparation failed')
  if (stage !== undefined && stage !== 'ready') throw new Error('[DEVICE_LINK_BUSY] Resource preparing')
  const target = asRecord(links.find(({ rel }) => rel === 'conversation')?.target)
  if (target?.kind !== 'session' || target.sessionId !== sessionId) throw changed('conversation changed')
  const session = asRecord(await invoke(deviceId, HOST.getSession.channel, [sessionId]))
  const isBot = expected.kind !== 'bot' || session?.source === 'bot'
  if (session?.id !== sessionId || session.status !== 'active' || !isBot) throw changed('conversation unavailable')
}

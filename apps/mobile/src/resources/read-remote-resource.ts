/*
 * Asks one computer for one resource and keeps from the reply what the caller can use. Both
 * exported functions go through ask, which throws unless the reply has the kind and id asked for.
 * getRemoteResource then has two ways of reading: the full one of the normalizers when a caller
 * names a whole primitive, and a plain one that drops forms and nearly all block data.
 * readRemoteResourceBlock takes the full way and hands out the data of a single block.
 */
import { REMOTE_RESOURCE_GET_CHANNEL, type RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { BOT_GROUP_CHAT_PRIMITIVE } from 'tamber-shared/remote-resources'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { asRecord, readFitting, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { normalizeRemoteActions, type RemoteAction } from './remote-actions'
import { isMobileRemoteCollectionSupported, type RemoteResourceTarget } from './remote-collection-rows'
import { normalizeRemoteResource, normalizeRemoteText, type RemoteResource } from './remote-resource'
import { normalizeRemoteBlocks, type RemoteBlock, type RemoteBlockBounds } from './remote-resource-blocks'
import { describeClient, MOBILE_REMOTE_RESOURCE_PRIMITIVES } from './remote-resource-client'

export interface RemoteResourceContent extends RemoteResource {
  /**
   * Left out by the plain reading when no action fits, while the full reading gives an empty list.
   */
  readonly actions?: readonly RemoteAction[]
  readonly blocks?: readonly RemoteBlock[]
}

/** Who draws one of these needs all that the computer sends; everybody else gets the little that lists and cards show. */
const WHOLE_PRIMITIVES = [
  'form',
  BOT_GROUP_CHAT_PRIMITIVE,
  'plugin-capabilities',
  'plugin-card-actions',
  'plugin-card-forms',
  'mail-message',
]
const INVITATION_STAGES = ['profile', 'skills', 'avatar', 'welcome', 'ready', 'failed']
const MAX_TITLE = 512
const MAX_BODY = 8_192

/** Reads one resource with its content, drawn with what the phone always can and with `primitives`. */
export async function getRemoteResource(
  invoke: DeviceInvoke,
  target: RemoteResourceTarget,
  ref: RemoteResourceRef,
  locale: string,
  primitives: readonly string[] = [],
  query?: string,
): Promise<RemoteResourceContent> {
  const { item, reply } = await ask(invoke, target, ref, locale, primitives, query)
  // One whole primitive is enough to switch the reading of the entire reply, so blocks of other
  // primitives then keep their full data too.
  if (primitives.some((primitive) => WHOLE_PRIMITIVES.includes(primitive)))
    return { ...item, actions: normalizeRemoteActions(reply.actions), blocks: normalizeRemoteBlocks(reply.blocks) }
  // The plain reading cuts long lists where the full one refuses them: of 300 blocks the first 256
  // are read here, while normalizeRemoteBlocks would return none.
  const actions = readFitting(Array.isArray(reply.actions) ? reply.actions.slice(0, 16) : [], readPlainAction)
  const blocks = Array.isArray(reply.blocks) ? reply.blocks.slice(0, 256) : null
  return {
    ...item,
    ...(actions.length > 0 && { actions }),
    ...(blocks && { blocks: readFitting(blocks, (block) => readPlainBlock(block, ref)) }),
  }
}

/** The whole data of the resource's block of this kind; null when it has none. */
export async function readRemoteResourceBlock(
  invoke: DeviceInvoke,
  target: RemoteResourceTarget,
  ref: RemoteResourceRef,
  primitive: string,
  locale: string,
  bounds?: RemoteBlockBounds,
): Promise<UnknownRecord | null> {
  const { reply } = await ask(invoke, target, ref, locale, [primitive])
  // The first block of the kind decides: if it came without data the result is null, even when a
  // later one has some. Without bounds of the caller the usual ones of normalizeRemoteBlocks hold.
  return normalizeRemoteBlocks(reply.blocks, bounds).find((block) => block.primitive === primitive)?.data ?? null
}

async function ask(
  invoke: DeviceInvoke,
  { deviceId }: RemoteResourceTarget,
  ref: RemoteResourceRef,
  locale: string,
  primitives: readonly string[],
  query?: string,
): Promise<{ item: RemoteResource; reply: UnknownRecord }> {
  // Thrown before anything is sent, so the computer is never asked for such a collection.
  if (!isMobileRemoteCollectionSupported(ref.collectionId)) throw new Error('Unsupported mobile resource collection')
  // The primitives of the caller are added to those the phone always draws; they cannot take any
  // away.
  const client = describeClient(locale, [...MOBILE_REMOTE_RESOURCE_PRIMITIVES, ...primitives])
  const reply = asRecord(
    await invoke(deviceId, REMOTE_RESOURCE_GET_CHANNEL, [{ client, ref, ...(query && { query }) }]),
  )
  const item = normalizeRemoteResource(reply, ref.collectionId)
  // An item that could not be read has no kind and fails the same comparison, so past this line
  // both item and reply are there.
  if (!reply || item?.ref.kind !== ref.kind || item.ref.id !== ref.id)
    throw new Error('invalid remote resource response')
  return { item, reply }
}

/** One that can be pressed without filling anything in. */
function readPlainAction(value: unknown): RemoteAction | null {
  const record = asRecord(value)
  const id = readName(record?.id, 160)
  const label = normalizeRemoteText(record?.label, MAX_TITLE)
  // The mere presence of fields refuses the action, even with an empty list, because nothing on
  // this path could draw a form.
  if (!record || !id || !label || Object.hasOwn(record, 'fields')) return null
  const disabled = Object.hasOwn(record, 'disabled') && record.disabled !== false
  const action = { id, label, disabled, ...(record.tone === 'destructive' && { tone: 'destructive' }) }
  if (!Object.hasOwn(record, 'confirmation')) return action
  const asked = asRecord(record.confirmation)
  const title = normalizeRemoteText(asked?.title, MAX_TITLE)
  // Undefined means that the member was not sent, null that it was sent but cannot be read. The
  // latter refuses the whole action below, so nobody is asked to confirm with part of the words
  // missing.
  const body = asked && Object.hasOwn(asked, 'body') ? normalizeRemoteText(asked.body, MAX_BODY) : undefined
  const confirmLabel =
    asked && Object.hasOwn(asked, 'confirmLabel') ? normalizeRemoteText(asked.confirmLabel, MAX_TITLE) : undefined
  if (!title || body === null || confirmLabel === null) return null
  return { ...action, confirmation: { title, ...(body && { body }), ...(confirmLabel && { confirmLabel }) } }
}

/**
 * Refuses a block without id, primitive or words, but lets the words be empty. Data that plainData
 * does not know costs only the data: the block stays and can still show its words.
 */
function readPlainBlock(value: unknown, ref: RemoteResourceRef): RemoteBlock | null {
  const record = asRecord(value)
  const id = readName(record?.id, 256)
  const primitive = readName(record?.primitive, 64)
  const fallbackMarkdown = readText(record?.fallbackMarkdown, 131_072)
  if (!id || !primitive || fallbackMarkdown === null) return null
  const data = plainData(asRecord(record?.data), { id, primitive, ref })
  return { id, primitive, fallbackMarkdown, ...(data && { data }) }
}

function plainData(
  data: UnknownRecord | null,
  { id, primitive, ref }: { id: string; primitive: string; ref: RemoteResourceRef },
): UnknownRecord | null {
  // A stage outside the list counts as none, and the block then goes on to the checks below.
  const stage = readOneOf(data?.stage, INVITATION_STAGES)
  if (ref.kind === 'bot' && id === 'invitation' && primitive === 'status' && stage) return { stage }
  // Always gives data, and the careful answer when in doubt: with nothing sent, input is blocked
  // and busy is false.
  if (primitive === 'session-controls')
    return { input: data?.input === 'available' ? 'available' : 'blocked', busy: data?.busy === true }
  // Only the icon of a plugin identity may have a long url: one of 10,000 characters passes there,
  // and leaves any other block without data.
  const isIcon = ref.collectionId === 'plugin-identities' && id === 'icon' && primitive === 'image'
  const url = readName(data?.url, isIcon ? 256_000 : 4_096)
  return url ? { url } : null
}

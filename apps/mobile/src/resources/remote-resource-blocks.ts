import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import type { RemoteResourceRef } from '@/device-link/provider/pushes/remote-resource-changes'
import { asRecord, readFitting, readName, type UnknownRecord } from '@/lib/read-record'
import type { RemoteResourceTarget } from './remote-collection-rows'
import { normalizeRemoteResource, normalizeRemoteText, type RemoteResource } from './remote-resource'
import { describeClient, REMOTE_RESOURCE_GET_CHANNEL } from './remote-resource-client'
import type { RemoteText } from './remote-text'

/** A piece of a resource's content. A client that cannot draw its primitive shows the words. */
export interface RemoteBlock {
  readonly id: string
  readonly primitive: string
  readonly fallbackMarkdown: string
  readonly title?: RemoteText
  readonly data?: UnknownRecord
}

const MAX_BLOCKS = 256
const MAX_NAME = 160
const MAX_TITLE = 512
const MAX_FALLBACK = 100_000

export function normalizeRemoteBlocks(value: unknown): RemoteBlock[] {
  return Array.isArray(value) && value.length <= MAX_BLOCKS ? readFitting(value, readBlock) : []
}

function readBlock(value: unknown): RemoteBlock | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_NAME)
  const primitive = readName(record?.primitive, MAX_NAME)
  const fallbackMarkdown = record?.fallbackMarkdown
  if (!id || !primitive || typeof fallbackMarkdown !== 'string' || fallbackMarkdown.length > MAX_FALLBACK) return null
  const title = normalizeRemoteText(record?.title, MAX_TITLE)
  const data = asRecord(record?.data)
  return { id, primitive, fallbackMarkdown, ...(title && { title }), ...(data && { data }) }
}

/** The resource with its content, drawn with what the phone always can and with `primitives`. */
export async function getRemoteResource(
  invoke: DeviceInvoke,
  { deviceId }: RemoteResourceTarget,
  ref: RemoteResourceRef,
  locale: string,
  primitives: readonly string[] = [],
): Promise<RemoteResource & { readonly blocks: readonly RemoteBlock[] }> {
  const request = { client: describeClient(locale, primitives), ref }
  const reply = await invoke(deviceId, REMOTE_RESOURCE_GET_CHANNEL, [request])
  const item = normalizeRemoteResource(reply, ref.collectionId)
  if (item?.ref.kind !== ref.kind || item.ref.id !== ref.id) throw new Error('invalid remote resource response')
  return { ...item, blocks: normalizeRemoteBlocks(asRecord(reply)?.blocks) }
}

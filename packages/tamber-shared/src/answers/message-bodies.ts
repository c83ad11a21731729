import { isRecord, type PlainRecord } from '../is-record.ts'
import { mapChanged } from './map-changed.ts'

/** Form of a listing in which bodies that the reader holds are left out. */
export const MESSAGE_BODY_FORMAT = 'message-bodies-v1'
export const MAX_LIST_MESSAGE_CHARS = 200_000
export const MESSAGE_BODY_VERSION = /^[a-f0-9]{64}$/

/** A plain text of either side, small enough to keep: `content` is the text or `{text}`. */
export function isReusableMessage(value: unknown): value is PlainRecord & { id: string } {
  if (!isRecord(value) || typeof value.id !== 'string' || !value.id) return false
  if (value.role !== 'assistant' && value.role !== 'user') return false
  const { content } = value
  const text = isRecord(content) && Object.keys(content).length === 1 ? content.text : content
  return typeof text === 'string' && text.length <= MAX_LIST_MESSAGE_CHARS
}

/** Message pushes that a reader of the session list gets too. */
export function isListMessagePush(channel: string, payload: unknown): boolean {
  if (!isRecord(payload)) return false
  if (channel === 'local-db:messages:created') return isReusableMessage(payload.message)
  return channel === 'local-db:messages:deleted' || channel === 'tamber:status-changed'
}

/** Applies `change` to every message of a listing: a list, `{messages}`, or `{items}` with work that holds more items. */
export function mapMessageBodies(listing: unknown, change: (message: unknown) => unknown): unknown {
  if (Array.isArray(listing)) return mapChanged(listing, change)
  if (!isRecord(listing)) return listing
  const messages = Array.isArray(listing.messages) ? mapChanged(listing.messages, change) : listing.messages
  const items = Array.isArray(listing.items) ? mapItems(listing.items, change) : listing.items
  return replaced(replaced(listing, 'messages', messages), 'items', items)
}

function mapItems(items: unknown[], change: (message: unknown) => unknown): unknown[] {
  return mapChanged(items, (item) => {
    if (!isRecord(item)) return item
    if (item.type === 'messages' && Array.isArray(item.messages)) {
      return replaced(item, 'messages', mapChanged(item.messages, change))
    }
    if (item.type === 'work' && Array.isArray(item.children)) {
      return replaced(item, 'children', mapItems(item.children, change))
    }
    return item
  })
}

function replaced(record: PlainRecord, name: string, value: unknown): PlainRecord {
  return record[name] === value ? record : { ...record, [name]: value }
}

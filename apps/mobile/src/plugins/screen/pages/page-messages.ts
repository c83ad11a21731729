/*
 * Reads the text that a page posts and gives back one typed message, or null. The text has to pass
 * a length limit, parse to a record and carry the expected pageId before its type matters; each
 * case then builds a new object from the fields it knows.
 */
import { CONTROL_CHARACTER } from 'tamber-shared/plugin-channel/records'
import { asRecord, matches, parseJson, readFlag, readInteger, readText } from '@/lib/read-record'

const MAX_MESSAGE = 65_536
const MAX_TITLE = 40

/** What a plugin's page says to the app. */
export type PageMessage =
  | { type: 'draft:get'; id: string; key: string }
  | { type: 'draft:set'; id: string; key: string; value: unknown }
  | { type: 'navigation'; canGoBack: boolean; title?: string }
  | { type: 'resource-error' }
  | { type: 'ready' }
  | { type: 'content-rendered'; seenAt: number }
  | { type: 'events-ack'; sequence: number }
  | { type: 'post'; channel: string; data: unknown }
  | { type: 'fetch'; id: string; request: object }
  | { type: 'link'; url: string }

/** Null for what is no message, or none of this page. */
export function readPageMessage(text: string, pageId: string): PageMessage | null {
  // The length is checked before parsing, so a text of 65,537 characters is refused without the
  // cost of reading it.
  const message = text.length <= MAX_MESSAGE ? asRecord(parseJson(text)) : null
  if (!message || message.pageId !== pageId) return null
  const { type, key, data, value } = message
  // Read for every type, but only the draft and fetch cases refuse the message when it is null.
  const id = readText(message.id, type === 'fetch' ? MAX_MESSAGE : 64)
  switch (type) {
    case 'draft:get':
      return id !== null && isDraftKey(key) ? { type, id, key } : null
    case 'draft:set':
      return id !== null && isDraftKey(key) ? { type, id, key, value } : null
    case 'navigation': {
      const canGoBack = readFlag(message.canGoBack)
      const title = readText(message.title)
      // An unfit title is left out while the message still counts, so canGoBack is not lost with
      // it. The length is taken after trimming: 40 letters between spaces still pass.
      const isShown = title !== null && !CONTROL_CHARACTER.test(title) && title.trim().length <= MAX_TITLE
      return canGoBack === null ? null : { type, canGoBack, ...(isShown && { title: title.trim() }) }
    }
    case 'resource-error':
    case 'ready':
      return { type }
    case 'content-rendered': {
      const seenAt = readInteger(message.seenAt)
      return seenAt === null ? null : { type, seenAt }
    }
    case 'events-ack': {
      const sequence = readInteger(message.sequence)
      return sequence === null ? null : { type, sequence }
    }
    case 'post': {
      const channel = readText(message.channel)
      return channel === null ? null : { type, channel, data }
    }
    case 'fetch': {
      // Only these five fields are carried over, unchecked; other fields of the message are
      // dropped.
      const { path, method, body, offset, revision } = message
      return id === null ? null : { type, id, request: { path, method, body, offset, revision } }
    }
    case 'link': {
      const url = readText(message.url)
      return url === null ? null : { type, url }
    }
    default:
      return null
  }
}

/**
 * Takes 1 to 64 characters: 'mail.draft-1' passes, 'a/b' and an empty key do not.
 */
const isDraftKey = (key: unknown): key is string => matches(/^[a-zA-Z0-9._-]{1,64}$/, key)

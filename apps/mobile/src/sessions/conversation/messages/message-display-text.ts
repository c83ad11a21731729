import { ellipsize } from 'tamber-shared/cut-text'
import type { MessageRow } from 'tamber-shared/records'
import { joinChatQuoteTextSegments, parseChatQuoteSegments } from '../../composer/quotes/chat-quotes'
import {
  createSessionLinkPattern,
  parseSessionDeepLinkUrl,
  trimSessionLinkMatch,
} from '../../rich-text/links/session-links'
import { markdownPlainText } from '../../rich-text/markdown/markdown-plain-text'
import { normalizeRemoteMessages } from './normalize-messages'

export type SessionMessageLinkSegment =
  { kind: 'text'; text: string } | { kind: 'message-link'; url: string; sessionId: string; messageClientId: string }

/** What one message says, without the passages that it quotes. */
export function mobileSessionMessageDisplayText(row: MessageRow): string | null {
  const message = normalizeRemoteMessages([row]).find(({ kind }) => kind === 'user' || kind === 'assistant')
  if (!message) return null
  const segments = message.kind === 'user' && message.quotesEncoded ? parseChatQuoteSegments(message.body) : []
  const hasQuote = segments.some(({ kind }) => kind === 'quote')
  const text = (hasQuote ? joinChatQuoteTextSegments(segments) : message.body).trim()
  const names = (message.attachments ?? []).map(({ name }) => name).filter(Boolean)
  return text || names.join(' · ') || null
}

const MAX_LABEL_LENGTH = 240
const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

export const compactSessionMessageLabel = (text: string): string => ellipsize(onOneLine(text), MAX_LABEL_LENGTH)

const MAX_CHIP_CHARACTERS = 24
/** The label shows only the beginning: no more than so much is read, to the end of the line if that is near. */
const CHIP_SOURCE_LENGTH = 2_000
const MAX_CHIP_SOURCE_LENGTH = 8_000
/** Also one that the limit has cut: its address may be the picture itself. */
const MARKDOWN_IMAGE = /!\[([^\]\r\n]*)\]\([^)\r\n]*(?:\)|$)/g
const HTML_IMAGE = /<img(?!\w)[^>\r\n]*>?/gi
const MEDIA_LINK = /(?<!\w)(?:zephyn-media|zqt-[a-z0-9-]+):\/\/\S*/gi

/** The few words that stand for a message in a chip. */
export function sentSessionMessageChipLabel(text: string): string {
  const lineEnd = text.length > CHIP_SOURCE_LENGTH ? text.indexOf('\n', CHIP_SOURCE_LENGTH) : -1
  const plain = markdownPlainText(text.slice(0, Math.min(lineEnd < 0 ? text.length : lineEnd, MAX_CHIP_SOURCE_LENGTH)))
    .replace(MARKDOWN_IMAGE, '$1')
    .replace(HTML_IMAGE, '')
    .replace(MEDIA_LINK, '')
    .replaceAll('![', '')
  const characters = displayCharacters(onOneLine(plain), MAX_CHIP_CHARACTERS + 1)
  if (characters.length <= MAX_CHIP_CHARACTERS) return characters.join('')
  return `${characters
    .slice(0, MAX_CHIP_CHARACTERS - 1)
    .join('')
    .trimEnd()}…`
}

const JOINER = '\u200d'
const JOINS_PREVIOUS = /^(?:\p{M}|\u200d|[\u{1f3fb}-\u{1f3ff}]|[\u{e0020}-\u{e007f}])$/u
const REGIONAL_INDICATOR = /^[\u{1f1e6}-\u{1f1ff}]$/u

/** The text as a reader counts it: an emoji of several code points is one character. */
function displayCharacters(text: string, limit: number): string[] {
  const characters: string[] = []
  let previous = ''
  let indicators = 0
  for (const point of text) {
    const isIndicator = REGIONAL_INDICATOR.test(point)
    const joins = previous === JOINER || JOINS_PREVIOUS.test(point) || (isIndicator && indicators % 2 === 1)
    if (joins && characters.length > 0) characters.push(characters.pop() + point)
    else if (characters.length === limit) break
    else characters.push(point)
    indicators = isIndicator ? indicators + 1 : 0
    previous = point
  }
  return characters
}

/** Cuts a text at the links that point to one message. */
export function splitAnchoredSessionMessageLinks(text: string): SessionMessageLinkSegment[] {
  const segments: SessionMessageLinkSegment[] = []
  const pattern = createSessionLinkPattern()
  let at = 0
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const url = trimSessionLinkMatch(match[0])
    const link = parseSessionDeepLinkUrl(url)
    if (!link?.messageClientId) continue
    if (match.index > at) segments.push({ kind: 'text', text: text.slice(at, match.index) })
    const { sessionId, messageClientId } = link
    segments.push({ kind: 'message-link', url, sessionId, messageClientId })
    at = match.index + url.length
    pattern.lastIndex = at
  }
  if (at < text.length || segments.length === 0) segments.push({ kind: 'text', text: text.slice(at) })
  return segments
}

/*
 * Finds the rows of a conversation that contain a query and makes a short preview for each. A
 * query is normalized once and handed down through searchItem, which picks the searchable text by
 * the kind of row and goes into groups; searchTextBlock then does the matching and the cutting.
 * The index helpers at the end let a caller step through the resulting hits, with -1 standing for
 * no hits.
 */
import { asRecord } from '@/lib/read-record'
import type { NormalizedMessage } from '../messages/normalized-message'
import type { MessageRenderItem } from './render-items'

export interface MessageSearchHit {
  /** The row of the list to scroll to. */
  itemKey: string
  /** The message or row that matched. */
  sourceKey: string
  label: string
  preview: string
}

/**
 * Characters of context kept on each side of a match.
 */
const BEFORE_MATCH = 32
const AFTER_MATCH = 48

/**
 * Runs of whitespace become one space, so a query typed on one line also matches text that breaks
 * between its words.
 */
const flat = (text: string) => text.replace(/\s+/g, ' ').trim()
const normalizeSearchText = (text: string) => flat(text).toLocaleLowerCase()
/**
 * Takes unknown values because some come from tool input; what is not a string, or is empty, is
 * dropped.
 */
const lines = (...parts: unknown[]) => parts.filter((part) => typeof part === 'string' && part).join('\n')
const words = (...parts: unknown[]) => parts.filter((part) => typeof part === 'string' && part).join(' ')

/** The rows of a conversation that hold the query, at most one hit for each. */
export function findMessageSearchHits(items: readonly MessageRenderItem[], query: string): MessageSearchHit[] {
  const wanted = normalizeSearchText(query)
  // An empty string is found in every text, so a blank query has to stop here or each searched row
  // would be a hit.
  if (!wanted) return []
  // flatMap drops the empty array that stands in for a row without a hit.
  return items.flatMap((item) => searchItem(item, item.key, wanted) ?? [])
}

export interface SearchableText {
  itemKey: string
  sourceKey: string
  label: string
  text: string
}

export function findTextSearchHit(block: SearchableText, query: string): MessageSearchHit | null {
  const wanted = normalizeSearchText(query)
  return wanted ? searchTextBlock(block, wanted) : null
}

function searchTextBlock({ itemKey, sourceKey, label, text }: SearchableText, wanted: string): MessageSearchHit | null {
  // The preview is cut from the flattened text in its own case; the lower-cased copy serves only
  // to find the place.
  const shown = flat(text)
  const at = shown.toLocaleLowerCase().indexOf(wanted)
  if (at < 0) return null
  // For "bar" in "foo bar" the match is at 4, so the start is held at 0 and the end at 7, and no
  // dots are added.
  const start = Math.max(0, at - BEFORE_MATCH)
  const end = Math.min(shown.length, at + wanted.length + AFTER_MATCH)
  const preview = `${start > 0 ? '...' : ''}${shown.slice(start, end)}${end < shown.length ? '...' : ''}`
  return { itemKey, sourceKey, label, preview }
}

/**
 * Stops at the first hit, which is what keeps a group to one hit however many of its members
 * match.
 */
function firstHit<Item>(
  items: readonly Item[],
  search: (item: Item) => MessageSearchHit | null,
): MessageSearchHit | null {
  for (const item of items) {
    const hit = search(item)
    if (hit) return hit
  }
  return null
}

/**
 * `itemKey` is the key of the outermost row and is passed down unchanged, as a nested child is no
 * row of its own to scroll to. `item.key` names the row that really matched.
 */
function searchItem(item: MessageRenderItem, itemKey: string, wanted: string): MessageSearchHit | null {
  const ownText = (label: string, text: string) =>
    searchTextBlock({ itemKey, sourceKey: item.key, label, text }, wanted)
  switch (item.type) {
    case 'message':
      return searchMessage(item.message, itemKey, wanted)
    case 'thinking':
      // Found by the word for thinking, whatever was thought.
      return ownText('thinking', `思考 ${item.message.body}`)
    case 'tool_group':
      return firstHit(item.tools, (tool) => searchMessage(tool, itemKey, wanted))
    case 'todo': {
      // The status is part of the text, so "pending" finds a list with an open entry.
      const todos = item.todos.map(({ status, content, activeForm }) => `${status} ${content} ${activeForm ?? ''}`)
      return ownText('todo', todos.join('\n'))
    }
    case 'agent_task': {
      const { update, toolCall } = item
      // The input of a call can have any shape, so it is narrowed step by step, and a missing call
      // or input simply adds no text.
      const input = asRecord(asRecord(toolCall?.source.content)?.input)
      return ownText(
        'agent_task',
        lines(
          update?.title,
          update?.description,
          update?.summary,
          update?.lastToolName,
          update?.outputFile,
          toolCall?.label,
          toolCall?.body,
          toolCall?.secondaryBody,
          ...['description', 'prompt', 'task', 'name'].map((name) => input?.[name]),
        ),
      )
    }
    // Media rows give no hit, so the tools they hold are not reported from here.
    case 'tool_media':
      return null
    case 'work_group':
      return firstHit(item.children, (child) => searchItem(child, itemKey, wanted))
    // Other kinds, such as fork_origin, have no searched text.
    default:
      return null
  }
}

function searchMessage(message: NormalizedMessage, itemKey: string, wanted: string): MessageSearchHit | null {
  const { key, kind, label, diff } = message
  // The label comes first, so a tool is also found by its name. Parts are joined by line breaks
  // that searchTextBlock turns into spaces, so a query may run from one part into the next.
  const text = lines(
    label,
    message.body,
    message.secondaryBody,
    ...(message.attachments ?? []).map((attachment) => {
      const { name, path, uri, mimeType } = attachment as Record<string, unknown> & typeof attachment
      return words(name, path, uri, mimeType)
    }),
    ...(message.media ?? []).map((media) => words(media.kind, media.title, media.url)),
    diff?.filePath,
    ...(diff?.segments ?? []).flatMap((segment) => [segment.label, segment.oldString, segment.newString]),
    message.systemCardData && JSON.stringify(message.systemCardData),
  )
  // A message without a label is listed under its kind, for example "assistant".
  return searchTextBlock({ itemKey, sourceKey: key, label: label || kind, text }, wanted)
}

/** The index of a hit that exists, or -1 without hits. */
export function normalizeMessageSearchIndex(count: number, index: number): number {
  if (count <= 0) return -1
  // An index past the end falls on the last hit: 7 of 5 gives 4. A negative or non-finite one
  // gives 0.
  return Number.isFinite(index) && index >= 0 ? Math.min(index, count - 1) : 0
}

/** One hit on or back, round both ends. */
export function nextMessageSearchIndex(count: number, current: number, direction: 'next' | 'previous'): number {
  if (count <= 0) return -1
  const isBack = direction === 'previous'
  // With no hit chosen, stepping on enters at the first and stepping back at the last.
  if (!Number.isFinite(current) || current < 0) return isBack ? count - 1 : 0
  // Going back adds count - 1 instead of subtracting 1, which keeps the sum from being negative
  // before the remainder: from 0 of 5 it is 4 % 5, so 4.
  return (normalizeMessageSearchIndex(count, current) + (isBack ? count - 1 : 1)) % count
}

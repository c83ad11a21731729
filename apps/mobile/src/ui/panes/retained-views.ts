import type { ReactNode } from 'react'
import type { PaneFrame } from './measure-within'

export interface MessageHistoryEntry {
  /** Names the conversation. */
  key: string
  /** The screen part that published it last. */
  owner: string
  frame: PaneFrame
  focused: boolean
  ready: boolean
  /** Bands that the screen's header and composer cover. */
  topInset: number
  bottomInset: number
  interactive: boolean
  children: ReactNode
}

/** In order of first publication; an entry that is replaced keeps its place, and with it what is mounted there. */
export type RetainedViews = ReadonlyMap<string, MessageHistoryEntry>

function change(views: RetainedViews, adapt: (entry: MessageHistoryEntry) => MessageHistoryEntry): RetainedViews {
  const next = new Map([...views].map(([key, entry]) => [key, adapt(entry)]))
  return [...next].every(([key, entry]) => entry === views.get(key)) ? views : next
}

/** A view is kept from when it was first ready; a screen that is covered cannot take the focus from the one in front. */
export function publishView(views: RetainedViews, offered: MessageHistoryEntry): RetainedViews {
  const held = views.get(offered.key)
  if (held === offered || (!held && !offered.ready)) return views
  if (held?.focused && !offered.focused && held.owner !== offered.owner) return views
  const { owner, focused } = offered
  const entry = held && !offered.ready ? { ...held, owner, focused, ready: false, interactive: false } : offered
  const others = focused
    ? change(views, (other) => (other.focused && other.key !== offered.key ? { ...other, focused: false } : other))
    : views
  return new Map(others).set(offered.key, entry)
}

export function releaseViews(views: RetainedViews, owner: string): RetainedViews {
  return change(views, (entry) => (entry.focused && entry.owner === owner ? { ...entry, focused: false } : entry))
}

export function pruneViews(views: RetainedViews, keys: ReadonlySet<string>): RetainedViews {
  const kept = [...views].filter(([key]) => keys.has(key))
  return kept.length === views.size ? views : new Map(kept)
}

/** What of a view its screen leaves uncovered. */
export function visiblePart({ frame, topInset, bottomInset }: MessageHistoryEntry): PaneFrame {
  const top = Math.max(0, Math.min(frame.height, topInset))
  const bottom = Math.max(0, Math.min(frame.height - top, bottomInset))
  return { ...frame, top: frame.top + top, height: frame.height - top - bottom }
}

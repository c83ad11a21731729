/*
 * Keeps running figures on Markdown parsing, message item rebuilds and web views in module
 * variables shared by the whole app. The record functions and the hook add to them, the get
 * functions hand out snapshots, and parse and web view figures are reset separately. Nothing tells
 * readers of a change, so they have to ask again.
 */
import { useEffect } from 'react'

const WEB_VIEWS = ['mermaid', 'math', 'media', 'composer'] as const
export type MessageWebViewKind = (typeof WEB_VIEWS)[number]

const noParses = () => ({
  fullParseCount: 0,
  incrementalParseCount: 0,
  reusedBlockCount: 0,
  parsedSourceUtf16Length: 0,
  parseDurationMsTotal: 0,
  parseDurationMsMax: 0,
  renderItemRebuildCount: 0,
})
let parses = noParses()

interface Parse {
  incremental: boolean
  reusedBlockCount: number
  parsedSourceUtf16Length: number
}

/** What drawing the conversations costs: plain numbers, for whoever looks into a slow phone. */
export function recordMobileMarkdownParse(parse: Parse, durationMs: number): void {
  // A clock that steps back could give a negative duration and lower the total; -3 counts as 0.
  const duration = Math.max(0, durationMs)
  parses[parse.incremental ? 'incrementalParseCount' : 'fullParseCount'] += 1
  parses.reusedBlockCount += parse.reusedBlockCount
  parses.parsedSourceUtf16Length += parse.parsedSourceUtf16Length
  parses.parseDurationMsTotal += duration
  parses.parseDurationMsMax = Math.max(parses.parseDurationMsMax, duration)
}
export function recordMobileMessageRenderItem(): void {
  parses.renderItemRebuildCount += 1
}
/**
 * A copy, so later recording does not alter figures already handed out.
 */
export const getMobileMarkdownRenderMetrics = () => ({ ...parses })
export function resetMobileMarkdownRenderMetrics(): void {
  parses = noParses()
}

const live = new Set<{ kind: MessageWebViewKind }>()
let mounts = 0
let unmounts = 0

export function registerMobileMessageWebView(kind: MessageWebViewKind): () => void {
  // A new object per call, because the Set compares by identity: two views of the same kind count
  // as 2.
  const registration = { kind }
  live.add(registration)
  mounts += 1
  return () => {
    // delete succeeds once, so calling the cleanup twice counts one unmount. Views registered
    // before a reset are no longer in the Set and add none.
    if (live.delete(registration)) unmounts += 1
  }
}
export function getMobileMessageWebViewMetrics() {
  const countOf = (kind: MessageWebViewKind) => [...live].filter((view) => view.kind === kind).length
  const mountedByKind = Object.fromEntries(WEB_VIEWS.map((kind) => [kind, countOf(kind)]))
  return { mounted: live.size, mountedByKind, mounts, unmounts }
}
export function resetMobileMessageWebViewMetrics(): void {
  live.clear()
  mounts = 0
  unmounts = 0
}

/** Counts a web view for as long as it is drawn. */
export function useCountedWebView(kind: MessageWebViewKind, isDrawn = true): void {
  // When the kind changes, React runs the old cleanup first, so the change counts as one unmount
  // and one mount.
  useEffect(() => (isDrawn ? registerMobileMessageWebView(kind) : undefined), [kind, isDrawn])
}

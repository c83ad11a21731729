/*
 * Condenses the tool activity of a teammate into one line, and splits a list of items into runs of
 * work and single pieces of content. summarizeTeammateWork folds the activities into a summary,
 * which teammateWorkSummaryText later turns into words. segmentTeammateWork stands apart from both
 * and leaves it to its caller to say what counts as work. Order matters throughout: later
 * activities replace the latest tool, and kinds keep the order in which they came.
 */
import { describeToolUse, type ToolDescriptor } from 'tamber-shared/tool-calls/tool-descriptor'
import { isToolResultFailureLike } from 'tamber-shared/tool-calls/tool-failure'
import { humanizeToolToken } from 'tamber-shared/tool-calls/tool-text'
import type { ToolActivity, WorkActivity } from 'tamber-shared/tool-calls/work-activities'
import type { Translate } from '@/i18n/translator'
import { asRecord } from '@/lib/read-record'
import { formatToolRowText } from '../tools/tool-row-text'
import type { ToolRowWording } from '../tools/tool-row-wording'

export type TeammateWorkKind = 'read' | 'edit' | 'search' | 'web' | 'command' | 'delegate' | 'plan' | 'tools'
export interface TeammateWorkSummary {
  /** In order of their first appearance. */
  kinds: TeammateWorkKind[]
  /**
   * Counts distinct client ids, not activities: a command split into two steps under one message
   * adds 1.
   */
  toolCount: number
  failedCount: number
  running: boolean
  thinking: boolean
  latestTool?: ToolDescriptor
  runningTool?: ToolDescriptor
}

/**
 * Exploration outranks the descriptor, so a shell command that only looks around counts as "read"
 * or "search" and not as "command".
 */
function workKind(descriptor: ToolDescriptor, { exploration }: ToolActivity): TeammateWorkKind {
  if (exploration) return exploration.kind === 'search' ? 'search' : 'read'
  switch (descriptor.kind) {
    case 'file':
      return descriptor.action === 'read' ? 'read' : 'edit'
    case 'fileChange':
      return 'edit'
    case 'search':
    case 'web':
    case 'command':
      return descriptor.kind
    case 'task':
    case 'collab':
      return 'delegate'
    case 'todo':
      return 'plan'
    default:
      return 'tools'
  }
}

/** The call as it is shown: with the step's own aim, and a wrapped call under the name of the tool inside. */
function shownDescriptor(descriptor: ToolDescriptor, { intentOverride, message }: ToolActivity): ToolDescriptor {
  // A copy is returned because the caller still needs the unchanged descriptor to judge failure
  // and kind.
  if (descriptor.kind === 'command') return intentOverride ? { ...descriptor, intent: intentOverride } : descriptor
  if ((descriptor.kind !== 'mcp' && descriptor.kind !== 'dynamic') || descriptor.tool !== 'call_tool') return descriptor
  // The wrapped tool's name comes from the call's input. A blank name or one that is no string
  // leaves the descriptor as it was.
  const name = asRecord(message.toolInput)?.name
  return typeof name === 'string' && name.trim() ? { ...descriptor, toolLabel: humanizeToolToken(name) } : descriptor
}

export function summarizeTeammateWork(activities: readonly WorkActivity[]): TeammateWorkSummary {
  const calls = new Set<string>()
  const failed = new Set<string>()
  const kinds = new Set<TeammateWorkKind>()
  const summary: Pick<TeammateWorkSummary, 'running' | 'thinking' | 'latestTool' | 'runningTool'> = {
    running: false,
    thinking: false,
  }
  for (const activity of activities) {
    if (activity.kind === 'thinking') {
      summary.thinking = true
      continue
    }
    const { clientId, toolName = '', toolInput = null } = activity.message
    const descriptor = describeToolUse(toolName, toolInput)
    calls.add(clientId)
    // Overwritten on every tool activity, so the last one wins. runningTool keeps the last running
    // one, which may be earlier: if "ls" runs and "make" is done, latestTool is "make" and
    // runningTool is "ls".
    summary.latestTool = shownDescriptor(descriptor, activity)
    if (activity.status === 'running') {
      summary.running = true
      summary.runningTool = summary.latestTool
    }
    const result = activity.toolResult
    // A call without a result is not a failure, and several failed steps of one call count once.
    if (result !== undefined && isToolResultFailureLike(descriptor, result)) failed.add(clientId)
    kinds.add(workKind(descriptor, activity))
  }
  return { kinds: [...kinds], toolCount: calls.size, failedCount: failed.size, ...summary }
}

export type TeammateWorkSegment<Item> =
  { kind: 'work'; key: string; items: Item[] } | { kind: 'content'; key: string; item: Item }

/** Gathers the work between what a teammate says. */
export function segmentTeammateWork<Item extends { key: string }>(
  items: readonly Item[],
  isWork: (item: Item) => boolean,
): TeammateWorkSegment<Item>[] {
  const segments: TeammateWorkSegment<Item>[] = []
  let work: Item[] = []
  // A run of work is keyed by the content before it, so its key stays the same while the run
  // grows.
  let lastContent = 'start'
  const close = () => {
    // An empty run adds no segment. The new array below is needed because the pushed segment now
    // holds the old one.
    if (work.length > 0) segments.push({ kind: 'work', key: `segment:${lastContent}`, items: work })
    work = []
  }
  for (const item of items) {
    if (isWork(item)) {
      work.push(item)
      continue
    }
    // Must come before lastContent changes, or the run would be keyed by the content that follows
    // it.
    close()
    segments.push({ kind: 'content', key: item.key, item })
    lastContent = item.key
  }
  // Work after the last content has nothing else to close it.
  close()
  return segments
}

export function teammateWorkSummaryText(
  summary: TeammateWorkSummary,
  streaming: boolean,
  translate: Translate,
  wording?: ToolRowWording,
): string {
  // While streaming, a tool that still runs is preferred to a later one that has finished.
  const tool = streaming ? (summary.runningTool ?? summary.latestTool) : summary.latestTool
  if (tool) return formatToolRowText(tool, wording).label
  // Reached only for a summary that has kinds but no tool to show.
  if (summary.kinds.length > 0) {
    const state = streaming && summary.running ? 'running' : 'done'
    const actions = summary.kinds.map((kind) => translate(`chat.teammateProcess.actions.${state}.${kind}`))
    return actions.join(translate('chat.teammateProcess.separator'))
  }
  return translate(`chat.teammateProcess.${streaming ? 'thinking' : summary.thinking ? 'thought' : 'worked'}`)
}

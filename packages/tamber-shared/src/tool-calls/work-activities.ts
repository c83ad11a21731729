/*
 * Turns the tool calls and thoughts of a run of work into a flat list of activities and tells
 * which of them were mere looking around. callActivities makes one activity of a call, or several
 * when the steps the agent reports can be fully matched, and explorationOf marks reads, searches
 * and listings. repeatedReads then finds earlier reads of a file that is read again, which is why
 * both projections walk from newest to oldest. projectWorkActivities handles the whole run, while
 * projectRecentWorkActivities pulls from the lazy newestFirst and stops at its limit.
 */
import { asRecord } from '../read-record.ts'
import { readPathKey } from './read-path-key.ts'
import type { CommandIntent } from './shell/command-intent.ts'
import { commandIntentsFromActions } from './shell/structured-actions.ts'
import { describeToolUse, type ToolDescriptor } from './tool-descriptor.ts'

/** A tool call or a thought of a run of work. Callers may attach more; it is carried along. */
export interface ActivityMessage {
  clientId: string
  content: string
  toolName?: string
  toolInput?: unknown
  thinkingRedacted?: boolean
}
export type WorkChild<Message extends ActivityMessage = ActivityMessage> =
  | {
      kind: 'tools'
      key: string
      toolCalls: readonly Message[]
      /** By the call's client id. */
      resultMap?: ReadonlyMap<string, string>
      /**
       * Calls that count as finished even though resultMap holds no result for them.
       */
      settledIds?: ReadonlySet<string>
    }
  | { kind: 'thinking'; key: string; message: Message }
  | { kind: 'other'; key: string }

export interface Exploration {
  kind: 'read' | 'search' | 'list'
  /**
   * Left out when the path gives no key; such a read still counts, but is never taken for a
   * repeat.
   */
  readKey?: string
}
export interface ToolActivity<Message extends ActivityMessage = ActivityMessage> {
  kind: 'tool'
  key: string
  message: Message
  toolResult?: string
  status: 'running' | 'done'
  /** Set where one command stands for several steps. */
  intentOverride?: CommandIntent
  exploration?: Exploration
}
export interface ThinkingActivity {
  kind: 'thinking'
  key: string
  rawContent: string
  /** On one line. */
  content: string
}
export type WorkActivity<Message extends ActivityMessage = ActivityMessage> = ToolActivity<Message> | ThinkingActivity

export interface WorkActivityProjection<Message extends ActivityMessage = ActivityMessage> {
  activities: WorkActivity<Message>[]
  /**
   * Has an entry for each tools child, an empty list included, and leaves out the repeated reads
   * that `activities` leaves out.
   */
  toolActivitiesByChildKey: Map<string, ToolActivity<Message>[]>
  explorationCounts: Record<Exploration['kind'], number>
  /** Nothing was done but looking around. */
  isPureExploration: boolean
}

/**
 * A step's own intent goes before the one read from the whole command. Whatever yields undefined
 * here, such as a file edit, counts as real work and ends a run of looking around.
 */
function explorationOf(
  descriptor: ToolDescriptor,
  intent?: CommandIntent,
  mayUseIntent = true,
): Exploration | undefined {
  if (descriptor.kind === 'search') return { kind: 'search' }
  if (descriptor.kind === 'file') return descriptor.action === 'read' ? readOf(descriptor.filePath) : undefined
  const aim = descriptor.kind === 'command' && mayUseIntent ? (intent ?? descriptor.intent) : undefined
  if (aim?.action === 'read')
    return readOf(aim.path ?? aim.target ?? '', descriptor.kind === 'command' ? descriptor.cwd : undefined)
  return aim?.action === 'search' || aim?.action === 'list' ? { kind: aim.action } : undefined
}

function readOf(path: string, workingDir?: string): Exploration {
  const readKey = readPathKey(path, workingDir)
  return { kind: 'read', ...(readKey && { readKey }) }
}

const KNOWN_ACTIONS = new Set<unknown>(['read', 'search', 'listFiles'])

/** The activities of one call: one for each step that the agent reports, when all of them can be told. */
function callActivities<Message extends ActivityMessage>(
  child: Extract<WorkChild<Message>, { kind: 'tools' }>,
  message: Message,
  running: boolean,
): ToolActivity<Message>[] {
  const { clientId, toolName = '', toolInput = null } = message
  const descriptor = describeToolUse(toolName, toolInput)
  const reported = asRecord(toolInput)?.commandActions
  const actions: unknown[] = Array.isArray(reported) ? reported : []
  const count = actions.filter((action) => KNOWN_ACTIONS.has(asRecord(action)?.type)).length
  const intents = descriptor.kind === 'command' ? commandIntentsFromActions(actions, descriptor.command) : []
  // Steps are told apart only if each reported action is of a known type and got an intent. With
  // three actions of which two are known, count is 2 against a length of 3, so the call stays one
  // activity.
  const matches = count === actions.length && intents.length === count
  const isFinished = child.resultMap?.has(clientId) || child.settledIds?.has(clientId)
  const toolResult = child.resultMap?.get(clientId)
  const activity = (key: string, intent?: CommandIntent): ToolActivity<Message> => {
    // When some steps are known but not all, the command's own intent is not used either, since it
    // could pass off a partly unknown call as looking around.
    const exploration = explorationOf(descriptor, intent, count === 0 || matches)
    return {
      ...{ kind: 'tool', key, message, status: running && !isFinished ? 'running' : 'done' },
      ...(toolResult !== undefined && { toolResult }),
      ...(intent && { intentOverride: intent }),
      ...(exploration && { exploration }),
    }
  }
  if (count < 2 || !matches) return [activity(clientId)]
  // The index keeps the keys apart: two steps of call c1 become c1:action:0 and c1:action:1. They
  // share the call's message, result and status.
  return intents.map((intent, index) => activity(`${clientId}:action:${index}`, intent))
}

function thinkingActivity({ clientId, content, thinkingRedacted }: ActivityMessage): ThinkingActivity[] {
  const rawContent = content.trim()
  if (thinkingRedacted || rawContent === '') return []
  return [{ kind: 'thinking', key: clientId, rawContent, content: rawContent.replace(/\s+/g, ' ') }]
}

/** Going back in time, tells reads of a file that was read again in the same run of looking around. */
function repeatedReads(): (activity: WorkActivity) => boolean {
  const seen = new Set<string>()
  return (activity) => {
    if (activity.kind === 'thinking') return false
    // A tool that did more than look around may have changed files, so reads before it are kept.
    // Read a, edit, read a keeps both reads; without the edit only the later one stays. Thoughts,
    // searches and listings do not end the run.
    if (!activity.exploration) seen.clear()
    const key = activity.exploration?.readKey
    if (key === undefined) return false
    const isRepeated = seen.has(key)
    seen.add(key)
    return isRepeated
  }
}

export function projectWorkActivities<Message extends ActivityMessage>(
  children: readonly WorkChild<Message>[],
  running: boolean,
  keepAllReads = false,
): WorkActivityProjection<Message> {
  const byChild = new Map<string, ToolActivity<Message>[]>()
  const all: WorkActivity<Message>[] = []
  for (const child of children) {
    if (child.kind === 'thinking') all.push(...thinkingActivity(child.message))
    if (child.kind !== 'tools') continue
    const activities = child.toolCalls.flatMap((message) => callActivities(child, message, running))
    byChild.set(child.key, activities)
    all.push(...activities)
  }
  const isRepeated = repeatedReads()
  // The filter has to run newest first, because its memory builds up as it goes. Dropped
  // activities are known by object identity, so the lists below must hold the same objects.
  const dropped = new Set(keepAllReads ? [] : [...all].reverse().filter(isRepeated))
  const activities = all.filter((activity) => !dropped.has(activity))
  const explorationCounts = { read: 0, search: 0, list: 0 }
  const tools = activities.filter((activity) => activity.kind === 'tool')
  for (const { exploration } of tools) if (exploration) explorationCounts[exploration.kind] += 1
  // The length check matters because `every` is true for an empty list: a run of thoughts alone is
  // not exploration.
  return {
    activities,
    toolActivitiesByChildKey: new Map(
      [...byChild].map(([key, own]) => [key, own.filter((activity) => !dropped.has(activity))]),
    ),
    explorationCounts,
    isPureExploration: tools.length > 0 && tools.every(({ exploration }) => exploration),
  }
}

/** The latest activities, in time order. Looks no further back than it must. */
export function projectRecentWorkActivities<Message extends ActivityMessage>(
  children: readonly WorkChild<Message>[],
  running: boolean,
  limit: number,
): WorkActivity<Message>[] {
  const recent: WorkActivity<Message>[] = []
  const isRepeated = repeatedReads()
  if (limit <= 0) return recent
  // Repeats are skipped before the limit is checked, so they take up none of its places.
  for (const activity of newestFirst(children, running)) {
    if (!isRepeated(activity)) recent.push(activity)
    if (recent.length >= limit) break
  }
  return recent.reverse()
}

function* newestFirst<Message extends ActivityMessage>(
  children: readonly WorkChild<Message>[],
  running: boolean,
): Generator<WorkActivity<Message>> {
  // Copied first, since reverse works in place and the caller's children must keep their order.
  // The list from callActivities is fresh and may be turned directly.
  for (const child of [...children].reverse()) {
    if (child.kind === 'thinking') yield* thinkingActivity(child.message)
    if (child.kind !== 'tools') continue
    for (const message of [...child.toolCalls].reverse()) yield* callActivities(child, message, running).reverse()
  }
}

import type { OpenRecord } from 'tamber-shared/records'
import { UI_MOCK_TASKS } from './tasks.ts'

export type UiMockEntry =
  | { role: 'user' | 'assistant' | 'thinking'; text: string }
  /** The plugin that chose the model of what follows. */
  | { role: 'plugin-route'; note: OpenRecord }
  | { role: 'tool'; name: string; input: OpenRecord; result: unknown }

/** One task as it is told: everything else of its rows follows from that. */
export interface UiMockTask {
  id: string
  title: string
  /** The folder of its project; absent for a dialogue. */
  project?: string
  agentKind: string
  model: string
  effort: string
  fastMode?: boolean
  status: 'active' | 'archived'
  source: string
  pinned?: boolean
  minutesAgo: number
  messages: UiMockEntry[]
}

const MINUTE_MS = 60_000
const STEP_MS = 1_000
const ID_PREFIX = 'mock-'
const PREVIEW_LENGTH = 200

interface Row {
  role: string
  content: unknown
  toolUseId?: string
  agentMeta?: OpenRecord
}

/** `toolUseId` is for an entry that uses a tool. */
function rowsOf(entry: UiMockEntry, toolUseId: string): Row[] {
  switch (entry.role) {
    case 'user':
      return [{ role: 'user', content: { text: entry.text, images: [], files: [] } }]
    case 'assistant':
      return [{ role: 'assistant', content: entry.text }]
    case 'plugin-route':
      return [{ role: 'assistant', content: '', agentMeta: { pluginModelRoute: entry.note } }]
    case 'thinking':
      return [
        {
          role: 'thinking',
          content: { kind: 'thinking', text: entry.text, durationMs: 1_500, isRedacted: false },
        },
      ]
    case 'tool':
      return [
        { role: 'tool_use', toolUseId, content: { toolUseId, toolName: entry.name, input: entry.input } },
        { role: 'tool_result', toolUseId, content: entry.result },
      ]
  }
}

/** Rows of a task count from 1. */
export const rowIdOf = (sessionId: string, place: number): string => `${ID_PREFIX}${sessionId}-${place}`

/** One row a second; the last one stands at `updatedAt`. */
export function taskMessageRows({ id: sessionId, messages }: UiMockTask, updatedAt: number) {
  const rows = messages.flatMap((entry, at) => rowsOf(entry, `${ID_PREFIX}${sessionId}-tool-${at + 1}`))
  return rows.map((row, at) => {
    const id = rowIdOf(sessionId, at + 1)
    const createdAt = updatedAt - (rows.length - 1 - at) * STEP_MS
    return { toolUseId: null, ...row, id, clientId: id, sessionId, createdAt }
  })
}

/** The last plain words: neither what agents send each other nor a drawing. */
function previewOf({ messages }: UiMockTask): string {
  const texts = messages.flatMap((entry) => (entry.role === 'assistant' || entry.role === 'user' ? [entry.text] : []))
  const last = texts.findLast((text) => !/^(\{|```)/.test(text)) ?? ''
  return last
    .replace(/[#*`>\s]+/g, ' ')
    .trim()
    .slice(0, PREVIEW_LENGTH)
}

/** All tasks of the showcase with their rows, as seen at `now`. Times are milliseconds since the epoch. */
export function buildUiMockRows({ now, projectRoot }: { now: number; projectRoot: string }) {
  const root = projectRoot.replace(/[/\\]+$/, '')
  const separator = root.includes('\\') && !root.includes('/') ? '\\' : '/'
  const tasks = UI_MOCK_TASKS.map((task) => {
    const updatedAt = now - task.minutesAgo * MINUTE_MS
    const rows = taskMessageRows(task, updatedAt)
    const userSendAt = rows[0]?.createdAt ?? updatedAt
    const { id, title, project, agentKind, model, effort, fastMode = false, status, source, pinned } = task
    return {
      rows,
      session: {
        ...{ id, title, agentKind, model, effort, fastMode, status, source },
        workingDir: project === undefined ? null : root + separator + project,
        workspaceKind: project === undefined ? ('dialogue' as const) : ('project' as const),
        permissionMode: 'ask',
        pinnedAt: pinned ? updatedAt : null,
        ...{ userSendAt, createdAt: userSendAt - MINUTE_MS, updatedAt },
        preview: previewOf(task),
        messageCount: rows.length,
      },
    }
  })
  return { sessions: tasks.map(({ session }) => session), messages: tasks.flatMap(({ rows }) => rows) }
}

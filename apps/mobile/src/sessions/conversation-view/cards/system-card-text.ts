/*
 * Turns the loosely typed record behind a system card into plain text: a title, an optional body
 * and labelled rows, with no drawing. The card type picks a branch, and fields are read through
 * checking readers or compared with exact values, so a missing or odd field leads to a fallback or
 * a dropped row. Two helpers made per call, `row` and `named`, build the rows, and `row` is also
 * passed on to the status list.
 */
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { appTexts } from '@/labels/presentation-text'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { asRecord, own, readFitting, readName, readNumber, readText, type UnknownRecord } from '@/lib/read-record'
import { permissionPresentation } from '@/models/pickers/permission-presentation'
import { summarizeContextUsage } from '@/models/usage/context-usage'

interface CardRow {
  label: string
  value: string
}
export interface SystemCardText {
  title: string
  subtitle?: string
  body?: string
  rows: CardRow[]
}

/**
 * Types with a title of their own. Others are headed by the `other` title, which includes
 * `mcp-app` and `plugin-model-route` when their data brings no name.
 */
const KNOWN = new Set([
  ...['compact', 'context-rebuild', 'goal-complete', 'goal-resumed', 'help', 'context', 'cost', 'pwd', 'status', 'cmd'],
  'learn',
])
const card = (name: string, values?: Record<string, unknown>) => text(`message.systemCard.${name}`, values)
/**
 * Takes the first field, in the order given, whose text is more than blanks, so the order of names
 * is a ranking.
 */
const firstOf = (data: UnknownRecord, ...names: string[]) =>
  names.map((name) => readName(own(data, name))).find((value) => value?.trim()) ?? undefined

/** The words of a card that the system put into a conversation. */
export function formatMobileSystemCard(type: string, data: UnknownRecord): SystemCardText {
  const title = card(`title.${KNOWN.has(type) ? type : 'other'}`)
  // Gives a list of one or none, so callers can spread it or return it as it is, and a row without
  // a value disappears with its label.
  const row = (field: string, value: string | null | undefined): CardRow[] =>
    value ? [{ label: card(`field.${field}`), value }] : []
  const named = (field: string) => row(field, readName(own(data, field)))
  switch (type) {
    case 'help': {
      const rows = readFitting(data.commands, commandRow)
      return { title, rows, ...(rows.length === 0 && { body: card('help.empty') }) }
    }
    case 'context': {
      const { detail, rows } = summarizeContextUsage(data.usage, appTexts)
      return { title, body: readName(data.error) ?? detail, rows }
    }
    case 'mcp-app':
      // Until such an app can be drawn here, its computer's words stand for it.
      return { title: readName(data.title) ?? title, body: readName(data.fallbackText) ?? undefined, rows: [] }
    case 'pwd':
      return { title, rows: row('workingDir', readName(data.workingDir) ?? card('pwd.none')) }
    // A run id wins over an error: with both present the card says started. Without one, only the
    // exact error `learn-busy` reads as busy, and anything else as failed.
    case 'learn':
      return {
        title,
        body: card(`learn.${data.runId ? 'started' : data.error === 'learn-busy' ? 'busy' : 'failed'}`),
        rows: [],
      }
    case 'plugin-model-route': {
      const message = readName(data.message)
      return { title: readName(data.pluginName) ?? title, rows: named('model'), ...(message && { body: message }) }
    }
    case 'status':
      return { title, rows: statusRows(data, row) }
    // Also serves the boundary types. Without any text among these fields there is no `body` at
    // all.
    default: {
      const body = firstOf(data, 'detail', 'summary', 'output', 'message', 'goal', 'error')
      return { title, rows: type === 'cmd' ? named('command') : [], ...(body && { body }) }
    }
  }
}

function statusRows(data: UnknownRecord, row: (field: string, value?: string | null) => CardRow[]): CardRow[] {
  const name = (field: string) => readName(own(data, field))
  const unknown = text('devices.management.unknown')
  const title = projectDraftSessionTitle(name('title'), text('session.menu.unnamedTitle'))
  // The raw status is also the fallback wording: `paused` looks up `status.paused` and shows
  // "paused" if no translation exists. A missing status falls back to the translated word for
  // unknown instead.
  const status = name('sessionStatus') ?? 'unknown'
  const statusName = status === 'unknown' ? unknown : status
  const mode = name('permissionMode')
  const speed = data.fastMode === 'ultrafast' ? 'ultrafast' : data.fastMode === true ? 'on' : 'off'
  // A missing or unreadable size counts as 0, so the queue row still appears.
  const count = readNumber(data.queueSize) ?? 0
  return [
    ...row('title', title || text('devices.list.untitled')),
    ...row('sessionStatus', text(`session.presentation.overview.status.${status}`, { defaultValue: statusName })),
    ...row('agent', name('agent') ?? unknown),
    ...row('model', name('model') ?? unknown),
    ...row('permissionMode', mode ? permissionPresentation(mode).label : unknown),
    ...row('fastMode', card(`fastMode.${speed}`)),
    ...row('queue', card(data.queuePaused === true ? 'queue.paused' : 'queue.waiting', { count })),
  ]
}

const SOURCES = ['agent-skill', 'agent-builtin', 'desktop']

/** The phone's own commands are described in its language; the others by their computer. */
function commandRow(value: unknown): CardRow | null {
  const command = asRecord(value)
  const name = readName(command?.name)
  // An entry that is no record or has no name yields null instead of a row with a bare slash.
  if (!command || !name) return null
  const source = readText(command.source) ?? ''
  const described = readName(command.description)
  const ownWords = source === 'mobile-local' && card(`help.command.${name}`, { defaultValue: described ?? '' })
  // The first non-empty text wins: the translation for a phone command, then the command's
  // description, then its source. Without a description, `desktop` gives the translated source
  // label, while a source outside the list is shown as it came.
  return {
    label: `/${name}`,
    value: ownWords || described || (SOURCES.includes(source) ? card(`help.source.${source}`) : source),
  }
}

/*
 * Turns a computer's untyped reply into a typed page. Actions are read first and put in a map by
 * id, then each block looks up its own there, so a block whose action was dropped still becomes a
 * panel, only without a form or button. The readers here answer null for what doesn't fit, and
 * their callers leave that out. A reply about another resource than the one asked for is refused
 * as a whole.
 */
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import {
  asRecord,
  matches,
  own,
  readFitting,
  readFlag,
  readInteger,
  readNumber,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import { type RemoteAction, readRemoteAction, readWholeRemoteText } from '@/resources/remote-actions'
import { normalizeRemoteResource } from '@/resources/remote-resource'
import type { RemoteText } from '@/resources/remote-text'
import type {
  CompanionProfileAction,
  CompanionProfileData,
  CompanionProfileEntry,
  CompanionProfilePanel,
  FormValues,
} from './profile-data'

/**
 * Bounds the actions of a page as well as its blocks.
 */
const MAX_PANELS = 512
const MAX_ID = 160
const MAX_TEXT = 64_000
const MAX_VALUE = 65_536
const MAX_ENTRIES = 2_000
const MAX_PORTRAITS = 16
const MAX_PORTRAIT = 200_000
const MAX_CHAIN = 4_000
const ACTION_BOUNDS = { id: MAX_ID, fields: 20, options: 2_000, optionValue: MAX_ID }
/**
 * Takes PNG data with at least one base64 character; a picture of another type is dropped from the
 * list.
 */
const PORTRAIT = /^data:image\/png;base64,[A-Za-z0-9+/]+=*$/

/** Reads a page. A panel, entry or picture that doesn't fit costs only its own place. */
export function parseCompanionProfileData(raw: unknown, ref: RemoteResourceRef): CompanionProfileData {
  const reply = asRecord(raw)
  const resource = normalizeRemoteResource(reply, ref.collectionId)
  // An unreadable resource ends up here too, since its missing kind can't equal the one asked for.
  if (!reply || resource?.ref.kind !== ref.kind || resource.ref.id !== ref.id)
    throw new Error('Invalid companion resource')
  // The list is cut before it is read, so entries that don't fit count towards the limit as well.
  const listed = readFitting(firstOf(reply.actions, MAX_PANELS), readAction)
  // With a repeated id the later action replaces the earlier one.
  const actions = new Map(listed.map((action) => [action.id, action]))
  return { resource, panels: readFitting(firstOf(reply.blocks, MAX_PANELS), (block) => readPanel(block, actions)) }
}

const firstOf = (value: unknown, count: number): unknown[] => (Array.isArray(value) ? value.slice(0, count) : [])

function readAction(value: unknown): CompanionProfileAction | null {
  const action = readRemoteAction(value, ACTION_BOUNDS)
  if (!action) return null
  const fields: CompanionProfileAction['fields'][number][] = []
  for (const { id, label, kind, required, options } of action.fields ?? []) {
    // One select without options costs the whole action, because a form lacking that field would
    // look complete.
    if (kind === 'select' && !options) return null
    // An empty list of options passes the check above, but the field then carries no options
    // member. Options on other kinds of field are ignored.
    const choices = kind === 'select' && options?.length ? { options } : null
    fields.push({ id, label, kind, required: required === true, ...choices })
  }
  // Missing flags settle here: only a literal true disables or requires, and a tone other than
  // destructive becomes neutral.
  const { id, label, disabled, tone, confirmation } = action
  return {
    ...{ id, label, fields, disabled: disabled === true },
    tone: tone === 'destructive' ? 'destructive' : 'neutral',
    ...(confirmation && { confirmation: withoutEmptyTexts(confirmation) }),
  }
}

function withoutEmptyTexts({ title, body, confirmLabel }: NonNullable<RemoteAction['confirmation']>) {
  return { title, ...(hasText(body) && { body }), ...(hasText(confirmLabel) && { confirmLabel }) }
}
/**
 * A text is a plain string or an object with a fallback; an empty string in either place counts as
 * no text.
 */
const hasText = (text: RemoteText | undefined): boolean =>
  (typeof text === 'string' ? text : text?.fallback) !== '' && text !== undefined

function readPanel(value: unknown, actions: ReadonlyMap<string, CompanionProfileAction>): CompanionProfilePanel | null {
  const block = asRecord(value)
  const id = readText(block?.id, MAX_ID)
  const text = readText(block?.fallbackMarkdown, MAX_TEXT)
  // The id and the text are required, though the text may be empty; PanelList then shows a
  // standard note.
  if (!block || id === null || text === null) return null
  const data = asRecord(block.data) ?? {}
  const primitive = readText(block.primitive, 64)
  const isBound = primitive === 'form' || primitive === 'action'
  const bound = isBound ? actions.get(readText(data.actionId, MAX_ID) ?? '') : undefined
  // Null means that a value didn't fit its field, while an empty object is a valid result for a
  // panel without an action or fields.
  const values = bound ? readValues(bound, asRecord(data.values) ?? {}, primitive === 'action') : {}
  // Drops the action along with values that didn't fit, so the panel keeps its text but can't be
  // filled in or sent.
  const action = values ? bound : undefined
  const operations = asRecord(data.operationActions)
  return withoutMissing({
    ...{ id, text, values: values ?? {}, action, primitive },
    entries: Array.isArray(data.entries) ? readFitting(firstOf(data.entries, MAX_ENTRIES), readEntry) : null,
    portraits: Array.isArray(data.portraits) ? readFitting(firstOf(data.portraits, MAX_PORTRAITS), readPortrait) : null,
    title: readWholeRemoteText(block.title),
    count: readInteger(data.count, 0),
    followsDefault: readFlag(data.followsDefault),
    ...(primitive === 'search' && {
      query: readText(data.query, 1_000),
      placeholder: readWholeRemoteText(data.placeholder),
    }),
    ...(id === 'follow-up' && {
      invitationAvailable: data.invitationAvailable === true,
      dismissAction: actions.get(readText(operations?.dismiss) ?? ''),
    }),
    ...(id === 'models' && action && data.acceptsModelSelection === true && { acceptsModelSelection: true }),
    ...(id === 'create' && { creationModelChain: readText(data.creationModelChain, MAX_CHAIN) }),
  })
}

/** Null when one doesn't fit its field: a form that shows something else than there is would store it. */
function readValues({ fields }: CompanionProfileAction, given: UnknownRecord, mayLackSome: boolean): FormValues | null {
  const values: Record<string, string | boolean> = {}
  for (const { id, kind } of fields) {
    const value = own(given, id)
    // Only the action primitive may leave values out. For a form, a missing value is a misfit like
    // any other.
    if (value === undefined && mayLackSome) continue
    // Nothing is converted: a toggle given the text "true" makes the result null, and the panel
    // loses its action.
    const read = kind === 'toggle' ? readFlag(value) : readText(value, MAX_VALUE)
    if (read === null) return null
    values[id] = read
  }
  return values
}

function readEntry(value: unknown): CompanionProfileEntry | null {
  const entry = asRecord(value)
  const id = readText(entry?.id, MAX_ID)
  const title = readWholeRemoteText(entry?.title)
  const resourceId = readText(entry?.resourceId, 256)
  // These three are required, whereas a subtitle or timestamp that doesn't fit merely disappears
  // from the entry.
  if (id === null || title === null || resourceId === null) return null
  const more = { subtitle: readWholeRemoteText(entry?.subtitle), timestamp: readNumber(entry?.timestamp) }
  return withoutMissing({ id, title, resourceId, ...more })
}

function readPortrait(value: unknown): { value: string; uri: string } | null {
  const portrait = asRecord(value)
  const name = readText(portrait?.value, MAX_ID)
  const uri = readText(portrait?.uri, MAX_PORTRAIT)
  return name !== null && matches(PORTRAIT, uri) ? { value: name, uri } : null
}

/** Members that are missing or didn't fit leave no trace. */
function withoutMissing<T extends object>(members: { [Name in keyof T]: T[Name] | null }): T {
  // The loose comparison removes null and undefined but keeps false, 0 and empty strings, so a
  // count of 0 survives. The cast holds only if callers have checked the required members first.
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value != null)) as T
}

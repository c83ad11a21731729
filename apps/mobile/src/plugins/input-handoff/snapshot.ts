/*
 * Turns a loosely typed interaction request into a checked snapshot and answers the questions the
 * screens ask of it. Parsing comes first; the other functions take its result and derive from it
 * which fields exist, which layout fits, where the input goes, which warnings apply and how a
 * field is labelled. They keep no state and change nothing, so they can be called on each render.
 * Text for the user comes from the translator passed in, or from the snapshot itself.
 */
import {
  INPUT_HANDOFF_WARNINGS,
  type InputHandoffDeviceCode,
  type InputHandoffSource,
  isInputHandoffDeviceCode,
} from 'tamber-shared/plugin-channel/input-handoff'
import type { InteractionRequest } from 'tamber-shared/records'
import type { Translate } from '@/i18n/translator'
import {
  asRecord,
  readFitting,
  readInteger,
  readNumber,
  readOneOf,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'

export interface InputHandoffTextControl {
  id: string
  kind: 'text'
  label?: string
  contentType?: string
  placeholder?: string
  multiline?: boolean
  /** It holds a value on the computer already. */
  filled?: boolean
  suggestions?: { id: string; label: string }[]
}
/**
 * A note only has text to show; a text control is the kind that can hold input.
 */
export type InputHandoffControl = InputHandoffTextControl | { id: string; kind: 'note'; text: string }

/** What the agent asks the user to enter on its behalf: one step of it. */
export interface InputHandoffSnapshot {
  requestId: string
  /**
   * Counts the steps within one request. An answer names the revision it was made for, and a
   * higher one under the same requestId means that the step has moved on.
   */
  revision: number
  purpose: string
  controls: InputHandoffControl[]
  source: InputHandoffSource
  command?: string
  note?: string
  phase?: string
  terminal?: boolean
  picture?: boolean
  qr?: string
  agentPicture?: boolean
  agentControlled?: boolean
  /** The computer takes this step's input from the phone. */
  remoteInput: boolean
  failure?: string
  deviceCode?: InputHandoffDeviceCode
  stepNumber: number
  /** When what was entered will have been done. */
  until?: number
}

/** Null for what is no such request; a control that can't be read costs only itself. */
export function parseInputHandoffSnapshotLike(request: InteractionRequest): InputHandoffSnapshot | null {
  const { requestId, revision, purpose, controls, stepNumber, deviceCode } = request
  const source = asRecord(request.source)
  const app = readText(source?.app)
  // The revision has to be a safe integer because it is later compared by size and sent back as
  // the expected one.
  const isRequest = request.kind === 'input_handoff' && typeof requestId === 'string' && Number.isSafeInteger(revision)
  // These parts have no sensible default, so the whole request is turned down. Most others fall
  // back to undefined, false or 0.
  if (!isRequest || typeof purpose !== 'string' || !Array.isArray(controls) || app === null) return null
  // An empty string becomes undefined as well, so an empty command, note or failure counts as
  // absent.
  const text = (key: string) => readText(request[key]) || undefined
  return {
    ...{ requestId, revision: revision as number, purpose, controls: readFitting(controls, readControl) },
    source: {
      app,
      window: readText(source?.window) ?? undefined,
      origin: readText(source?.origin) ?? undefined,
      warning: readOneOf(source?.warning, INPUT_HANDOFF_WARNINGS) ?? undefined,
    },
    ...{ command: text('command'), note: text('note'), phase: text('phase'), qr: text('qr'), failure: text('failure') },
    ...{ terminal: request.terminal === true, picture: request.picture === true },
    ...{ agentPicture: request.agentPicture === true, agentControlled: request.agentControlled === true },
    ...{ remoteInput: request.remoteInput === true, stepNumber: readInteger(stepNumber) ?? 0 },
    until: readNumber(request.until) ?? undefined,
    ...(isInputHandoffDeviceCode(deviceCode) && { deviceCode }),
  }
}

/**
 * Null tells readFitting to leave this control out. An id is required, since drafts, answers and
 * list keys all go by it.
 */
function readControl(value: unknown): InputHandoffControl | null {
  const record = asRecord(value)
  const id = readText(record?.id)
  if (!record || !id) return null
  // A note without readable text is kept with an empty one, while a kind other than note or text
  // is dropped.
  if (record.kind === 'note') return { id, kind: 'note', text: readText(record.text) ?? '' }
  if (record.kind !== 'text') return null
  return {
    ...{ id, kind: 'text', label: readText(record.label) ?? undefined },
    contentType: readText(record.contentType) ?? undefined,
    placeholder: readText(record.placeholder) ?? undefined,
    ...{ multiline: record.multiline === true, filled: record.filled === true },
    suggestions: readFitting(record.suggestions, readSuggestion, MAX_SUGGESTIONS),
  }
}
const MAX_SUGGESTIONS = 12

/**
 * Both parts have to be strings; an unreadable entry is read as an empty record and so ends as
 * null.
 */
function readSuggestion(value: unknown): { id: string; label: string } | null {
  const { id, label } = (asRecord(value) ?? {}) as UnknownRecord
  return typeof id === 'string' && typeof label === 'string' ? { id, label } : null
}

/**
 * Keeps the order and the very objects of `controls`, which lets callers find a control in this
 * list by identity.
 */
export const inputHandoffTextFields = ({ controls }: InputHandoffSnapshot): InputHandoffTextControl[] =>
  controls.filter((control) => control.kind === 'text')

/** What was typed, as it was typed. */
export function changedInputHandoffValues(
  snapshot: InputHandoffSnapshot,
  draft: Readonly<Record<string, string>>,
): Record<string, string> {
  // Goes by the fields of the step, so draft entries left over from other fields aren't sent. An
  // empty entry is left out: a draft of user 'ann' and an empty pass gives just user. `hasOwn`
  // keeps an id such as 'constructor' from finding an inherited property.
  const typed = inputHandoffTextFields(snapshot).flatMap(({ id }) =>
    Object.hasOwn(draft, id) && draft[id] ? [[id, draft[id]] as const] : [],
  )
  return Object.fromEntries(typed)
}

/**
 * Whether there is something to open the sheet for: the step is ready, not over and not done, and
 * has a picture, a device code or a text field. Notes alone don't count.
 */
export function inputHandoffSheetHasContent(snapshot: InputHandoffSnapshot, isDone: boolean): boolean {
  if (snapshot.terminal || snapshot.phase !== 'ready' || isDone) return false
  return snapshot.picture === true || snapshot.deviceCode !== undefined || inputHandoffTextFields(snapshot).length > 0
}

export type InputHandoffSheetMode = 'qr' | 'picture' | 'code' | 'fields'
export function inputHandoffSheetMode(snapshot: InputHandoffSnapshot): InputHandoffSheetMode {
  // A picture decides first, even if the step has fields too. A device code gets its own mode only
  // when there is nothing to type; with a field beside it the step is shown as fields.
  if (snapshot.picture) return snapshot.qr === 'scan' ? 'qr' : 'picture'
  return snapshot.deviceCode && inputHandoffTextFields(snapshot).length === 0 ? 'code' : 'fields'
}

const HTTPS = 'https://'
export function inputHandoffPlace({ app, origin, warning }: InputHandoffSource): { label: string; secure: boolean } {
  if (!origin) return { label: app, secure: false }
  const secure = origin.startsWith(HTTPS) && !warning
  return { label: secure ? origin.slice(HTTPS.length) : origin, secure }
}

/**
 * A command wins over an origin, and without either the place is an app.
 */
export function inputHandoffPlaceKind({ command, source }: InputHandoffSnapshot): 'terminal' | 'web' | 'app' {
  if (command) return 'terminal'
  return source.origin ? 'web' : 'app'
}

const key = (name: string) => `interaction.inputHandoff.${name}`
const FAILURES = ['rejected', 'timeout', 'page_changed']

/**
 * Several warnings can apply at once and keep this order: origin, agent, remote input, failure. Of
 * the two about the agent, `agentPicture` hides `agentControlled`. A failure is left out once the
 * request is terminal.
 */
export function inputHandoffWarnings(snapshot: InputHandoffSnapshot, t: Translate): string[] {
  const { source, agentPicture, agentControlled, remoteInput, failure, terminal } = snapshot
  // There are texts for the listed failures; another one, say 'abc', is shown as 'other' instead
  // of as a missing translation key.
  const known = failure && FAILURES.includes(failure) ? failure : 'other'
  return [
    source.warning && `originWarning.${source.warning}`,
    agentPicture ? 'agentPicture' : agentControlled && 'agentControlled',
    !remoteInput && 'remoteUnavailable',
    failure && !terminal && `failure.${known}`,
  ].flatMap((name) => (name ? [t(key(name))] : []))
}

/**
 * The label that came with the field wins; without one, or with an empty one, the content type
 * picks a general name.
 */
export function inputHandoffFieldLabel({ label, contentType }: InputHandoffTextControl, t: Translate): string {
  if (label) return label
  if (contentType === 'password') return t(key('passwordField'))
  return t(key(contentType === 'one-time-code' ? 'codeField' : 'unnamedField'))
}

/**
 * Looked up by content type as an own property. An unknown or missing type gets the default
 * keyboard without autofill, and just 'password' hides what is typed.
 */
const TRAITS = {
  password: { secureTextEntry: true, autoComplete: 'password', keyboardType: 'default' },
  'one-time-code': { autoComplete: 'sms-otp', keyboardType: 'number-pad' },
  username: { autoComplete: 'username', keyboardType: 'default' },
  email: { autoComplete: 'email', keyboardType: 'email-address' },
  tel: { autoComplete: 'tel', keyboardType: 'phone-pad' },
  url: { autoComplete: 'url', keyboardType: 'url' },
  number: { autoComplete: 'off', keyboardType: 'number-pad' },
} as const

/** How a field hides, fills and takes its text. */
export const nativeTextInputProps = (contentType: string | undefined) =>
  contentType && Object.hasOwn(TRAITS, contentType)
    ? TRAITS[contentType as keyof typeof TRAITS]
    : ({ autoComplete: 'off', keyboardType: 'default' } as const)

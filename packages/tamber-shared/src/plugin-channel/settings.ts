/*
 * Decides whether a value is a well-formed request of a settings page. parsePluginSettingsRequest
 * checks the outer record and its id, then isCommand looks up the command's kind in the COMMANDS
 * table and runs the test listed there for each member. The table and the PluginSettingsCommand
 * union describe the same commands, so a change to one has to be made in the other. Nothing is
 * carried out or converted: the answer is the record that came in, or null.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches, readName, readOneOf, readText } from '../read-record.ts'
import { CONTROL_CHARACTER, exactRecord, isRevision, oauthId } from './records.ts'

/** The action under which a sealed session serves a plugin's settings page. */
export const PLUGIN_SETTINGS_ACTION = 'settings-page'
export const PLUGIN_SETTINGS_METHODS = ['GET', 'PUT', 'POST', 'DELETE'] as const
export type PluginSettingsMethod = (typeof PLUGIN_SETTINGS_METHODS)[number]

/** What runs a task, as plugins name it: agents go by their old names there. */
export interface PluginModelSelection {
  agentKind: 'cc' | 'codex' | 'pi'
  providerId: string
  model: string
  effort: string
  fastMode: boolean | 'ultrafast'
  agentDeviceId?: string
}

export type PluginSettingsCommand =
  /** Another load of the page has begun. */
  | { kind: 'document'; epoch: number }
  | { kind: 'fetch'; path: string; method: PluginSettingsMethod; body?: string }
  | { kind: 'asset'; path: string; offset: number }
  | { kind: 'subscribe'; channels: string[] }
  | { kind: 'unsubscribe'; channel: string }
  | { kind: 'post'; channel: string; data: unknown }
  | { kind: 'poll'; after: number }
  | { kind: 'confirm'; requestId: string; accepted: boolean }
  | { kind: 'answer-model-picker'; requestId: string; route: PluginModelSelection | null }
  | { kind: 'answer-directory'; requestId: string; path: string | null }
  | { kind: 'authorize'; path: string; body?: string }
  | { kind: 'authorization-result'; requestId: string }
  | { kind: 'close' }
export interface PluginSettingsRequest {
  op: 'settings'
  id: string
  command: PluginSettingsCommand
}

const MAX_BODY_BYTES = 65_536
const MAX_POST_BYTES = 49_152
const MAX_PATH = 2_048
const MAX_FOLDER = 4_096
const MAX_CHANNELS = 16
const utf8Length = (text: string): number => new TextEncoder().encode(text).length
/**
 * Control characters are refused on top of what readName asks, so neither a line break nor a tab
 * can get into a path.
 */
const isLine = (value: unknown, max: number) => {
  const text = readName(value, max)
  return text !== null && !CONTROL_CHARACTER.test(text)
}
const isPath = (value: unknown) => isLine(value, MAX_PATH)
/**
 * The limit is in UTF-8 bytes, not characters: "é" counts as two. An empty body passes.
 */
const isBody = (value: unknown) => typeof value === 'string' && utf8Length(value) <= MAX_BODY_BYTES
export const isPluginChannelName = (value: unknown): value is string =>
  matches(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/, value)

/**
 * Unknown members are refused, and agentDeviceId may be missing but must hold a proper name once
 * it is there. For effort the blank test is not applied, unlike for the provider and the model.
 */
export function isPluginModelSelection(value: unknown): value is PluginModelSelection {
  if (!isRecord(value) || Array.isArray(value)) return false
  const { agentKind, providerId, model, effort, fastMode, agentDeviceId } = value
  const known = ['agentKind', 'providerId', 'model', 'effort', 'fastMode', 'agentDeviceId']
  // Both halves are needed: for null the optional chain gives undefined, which differs from '' and
  // would pass the first half alone.
  const isNamed = (text: unknown, max: number) => readText(text, max)?.trim() !== '' && readText(text, max) !== null
  return (
    Object.keys(value).every((key) => known.includes(key)) &&
    readOneOf(agentKind, ['cc', 'codex', 'pi']) !== null &&
    isNamed(providerId, 128) &&
    isNamed(model, 256) &&
    readText(effort, 32) !== null &&
    (typeof fastMode === 'boolean' || fastMode === 'ultrafast') &&
    (!Object.hasOwn(value, 'agentDeviceId') || isNamed(agentDeviceId, 128))
  )
}

/**
 * Measures the data as the JSON text it would become, quotes and escapes included: a string of
 * 49,150 plain ASCII letters just fits, as its two quotes make 49,152 bytes. Data without a JSON
 * form, such as undefined, gives no text and is refused; a cycle or a BigInt makes stringify
 * throw, which also ends in false.
 */
function isPostable(data: unknown): boolean {
  try {
    const text = JSON.stringify(data)
    return text !== undefined && utf8Length(text) <= MAX_POST_BYTES
  } catch {
    return false
  }
}

type Fields = { [key: string]: (value: unknown) => boolean }
/** Each command has these members and no others; those after "?" may be missing. */
const COMMANDS: Record<PluginSettingsCommand['kind'], Fields> = {
  document: { epoch: (value) => isRevision(value) && value > 0 },
  fetch: { path: isPath, method: (value) => readOneOf(value, PLUGIN_SETTINGS_METHODS) !== null, 'body?': isBody },
  asset: { path: isPath, offset: isRevision },
  subscribe: {
    // An empty list passes, and so does a channel named twice.
    channels: (value) => Array.isArray(value) && value.length <= MAX_CHANNELS && value.every(isPluginChannelName),
  },
  unsubscribe: { channel: isPluginChannelName },
  post: { channel: isPluginChannelName, data: isPostable },
  poll: { after: isRevision },
  confirm: { requestId: oauthId, accepted: (value) => typeof value === 'boolean' },
  'answer-model-picker': { requestId: oauthId, route: (value) => value === null || isPluginModelSelection(value) },
  'answer-directory': { requestId: oauthId, path: (value) => value === null || isLine(value, MAX_FOLDER) },
  authorize: { path: isPath, 'body?': isBody },
  'authorization-result': { requestId: oauthId },
  close: {},
}

function isCommand(command: PlainRecord): boolean {
  // The own-property test keeps a kind like "constructor" from finding something inherited by the
  // table. The cast to 'close' merely satisfies the type checker; the kind can be any of the
  // table's.
  const fields =
    typeof command.kind === 'string' && Object.hasOwn(COMMANDS, command.kind) && COMMANDS[command.kind as 'close']
  if (!fields) return false
  // An optional member joins the expected ones only if the command has it. A fetch without body is
  // held to path and method; with body, the body is expected too and must pass isBody, so body:
  // undefined is refused.
  const present = Object.entries(fields).filter(
    ([name]) => !name.endsWith('?') || Object.hasOwn(command, name.slice(0, -1)),
  )
  const named = present.map(([name, fits]) => [name.replace('?', ''), fits] as const)
  return (
    exactRecord(command, ['kind', ...named.map(([name]) => name)]) !== null &&
    named.every(([name, fits]) => fits(command[name]))
  )
}

/** The record itself, or null for what is no request of a settings page. */
export function parsePluginSettingsRequest(value: unknown): PluginSettingsRequest | null {
  const request = exactRecord(value, ['op', 'id', 'command'])
  if (request?.op !== 'settings' || !oauthId(request.id)) return null
  const { command } = request
  if (!isRecord(command) || Array.isArray(command) || !isCommand(command)) return null
  // This is the caller's own object, not a copy, so changing it afterwards bypasses the checks
  // made here.
  return request as unknown as PluginSettingsRequest
}

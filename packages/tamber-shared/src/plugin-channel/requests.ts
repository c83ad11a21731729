/*
 * Turns a value received over the session into one typed request, or into null when anything about
 * it is off. The op picks the branch: a start request goes through parseStart, a settings request
 * is handed on to the settings parser, and the others are checked in place. Member sets are
 * matched exactly, so one surplus member refuses the request as a whole.
 */
import { isRecord } from '../is-record.ts'
import { matches } from '../read-record.ts'
import { exactRecord, oauthId, oauthPublicKey, type PluginOauthAction, parsePluginOauthAction } from './records.ts'
import { type PluginSettingsRequest, parsePluginSettingsRequest } from './settings.ts'

/** The kinds of offer that a phone can handle. */
export const PLUGIN_OAUTH_FLAGS = [
  'deviceUserCode',
  'authorizationV1',
  'secretSubmission',
  'connectionSubmission',
  'inputHandoff',
] as const
export type PluginOauthFlag = (typeof PLUGIN_OAUTH_FLAGS)[number]

/** What travels inside the sealed boxes of an open session. */
export type PluginOauthRequest =
  | { op: 'capabilities' }
  | ({ op: 'start'; publicKey: string } & PluginOauthAction & { [Flag in PluginOauthFlag]?: true })
  | { op: 'status'; id: string }
  | { op: 'cancel'; id: string }
  | { op: 'callback'; id: string; box: string }
  | PluginSettingsRequest

export function parsePluginOauthRequest(value: unknown): PluginOauthRequest | null {
  if (!isRecord(value)) return null
  const { op, id, box } = value
  if (op === 'capabilities') return exactRecord(value, ['op']) && { op }
  if (op === 'start') return parseStart(value)
  if (op === 'settings') return parsePluginSettingsRequest(value)
  if (op === 'status' || op === 'cancel') return exactRecord(value, ['op', 'id']) && oauthId(id) ? { op, id } : null
  if (op !== 'callback' || !exactRecord(value, ['op', 'id', 'box'])) return null
  // Just the alphabet and length of the box are tested here; opening it is left to the caller.
  return oauthId(id) && matches(/^[A-Za-z0-9_-]{40,48000}$/, box) ? { op, id, box } : null
}

function parseStart(value: Record<string, unknown>): PluginOauthRequest | null {
  const { publicKey, requestId, actionId, expectedRevision } = value
  // A flag counts only when it is exactly true. One sent as false is left out of the expected
  // keys, so a request with inputHandoff: false has six members against five expected and comes
  // out null.
  const flags = PLUGIN_OAUTH_FLAGS.filter((flag) => Object.hasOwn(value, flag) && value[flag] === true)
  const keys = ['op', 'publicKey', 'requestId', 'actionId', 'expectedRevision', ...flags]
  // The three members are picked out first because parsePluginOauthAction refuses a record with
  // any others.
  const action = parsePluginOauthAction({ requestId, actionId, expectedRevision })
  if (!exactRecord(value, keys) || !action || !oauthPublicKey(publicKey)) return null
  return { op: 'start', publicKey, ...action, ...Object.fromEntries(flags.map((flag) => [flag, true as const])) }
}

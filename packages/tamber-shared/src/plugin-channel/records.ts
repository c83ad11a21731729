import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches, readName } from '../read-record.ts'

/** By it a phone helps a plugin on the computer to what only its user can give. What is typed travels sealed. */
export const PLUGIN_OAUTH_CHANNEL = 'device-link:plugin-oauth:v3'
export const PLUGIN_OAUTH_TTL_MS = 300_000
/** Of the text inside a box: "offer" goes to the phone, "callback" to the computer. */
export const PLUGIN_OAUTH_SEALED_MAX_BYTES = { offer: 480_000, callback: 144_000 }
export type PluginOauthBoxKind = keyof typeof PLUGIN_OAUTH_SEALED_MAX_BYTES

const NONCE_AND_TAG_BYTES = 28
const NAMESPACED = /^_ns__[a-z0-9](?:[a-z0-9-]{0,126}[a-z0-9])?__[a-z0-9][a-z0-9-]{0,31}$/

export class PluginChannelError extends Error {}

/** The record itself when it has these members and no others. */
export function exactRecord(value: unknown, keys: readonly string[]): PlainRecord | null {
  if (!isRecord(value) || Array.isArray(value)) return null
  const isExact = Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
  return isExact ? value : null
}

export function oauthExact(value: unknown, keys: readonly string[]): PlainRecord {
  const record = exactRecord(value, keys)
  if (!record) throw unavailable()
  return record
}
export const unavailable = () => new PluginChannelError('OAUTH_BRIDGE_UNAVAILABLE')

export const oauthId = (value: unknown): value is string => matches(/^[A-Za-z0-9_-]{1,128}$/, value)
export const oauthWispId = (value: unknown): value is string => oauthId(value) || matches(NAMESPACED, value)
export const oauthNonce = (value: unknown): value is string => matches(/^[A-Za-z0-9_-]{43}$/, value)
export const oauthPublicKey = (value: unknown): value is string => matches(/^[A-Za-z0-9_-]{59}$/, value)

export function isPluginOauthBox(kind: PluginOauthBoxKind, text: unknown): text is string {
  if (!Object.hasOwn(PLUGIN_OAUTH_SEALED_MAX_BYTES, kind)) return false
  const longest = Math.ceil(((PLUGIN_OAUTH_SEALED_MAX_BYTES[kind] + NONCE_AND_TAG_BYTES) * 4) / 3)
  return matches(/^[A-Za-z0-9_-]{40,}$/, text) && text.length <= longest
}

/** Letters that no line of text has. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
export const CONTROL_CHARACTER = /[\u0000-\u001f]/
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
export const NOT_IN_TEXTS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/

/** What the phone was asked to do, in the state in which it saw that. */
export interface PluginOauthAction {
  requestId: string
  actionId: string
  expectedRevision: number
}
export const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

export function parsePluginOauthAction(value: unknown): PluginOauthAction | null {
  const record = exactRecord(value, ['requestId', 'actionId', 'expectedRevision'])
  if (!record) return null
  const { requestId, expectedRevision } = record
  const actionId = readName(record.actionId, 256)
  return oauthId(requestId) && actionId && !CONTROL_CHARACTER.test(actionId) && isRevision(expectedRevision)
    ? { requestId, actionId, expectedRevision }
    : null
}

/*
 * Checks the messages by which a plugin asks for a secret or a connection and the answers that
 * people type. An offer pairs a state nonce with texts to show; the value that answers it carries
 * a state of its own and the entry, which goes through the matching input reader. Failures throw
 * one of two errors, one for secrets and one for connections. The states are checked for form
 * only, so matching an answer to its offer is left to the caller.
 */
import { readText } from '../read-record.ts'
import { exactRecord, NOT_IN_TEXTS, oauthId, oauthNonce, PluginChannelError } from './records.ts'

export const PLUGIN_SECRET_MAX_CHARS = 4_096
const MAX_TEXT = 4_096
const noSecret = () => new PluginChannelError('PLUGIN_SECRET_UNAVAILABLE')
const noConnection = () => new PluginChannelError('PLUGIN_CONNECTION_UNAVAILABLE')

/** A key or password that a plugin asks for, as people read it. */
export interface PluginSecretPresentation {
  wispName: string
  title: string
  description: string
  intro: string
  fieldLabel: string
  fieldDescription: string
  maxLength: number
}
export interface PluginConnectionPresentation {
  wispName: string
  title: string
  description: string
  intro: string
  connectionKey: string
}
export interface PluginConnectionInput {
  host: string
  token: string
}

export function parsePluginSecretPresentation(value: unknown): PluginSecretPresentation {
  const texts = ['wispName', 'title', 'description', 'intro', 'fieldLabel', 'fieldDescription']
  const record = exactRecord(value, [...texts, 'maxLength'])
  const areTexts = record && texts.every((key) => readText(record[key], MAX_TEXT) !== null)
  // All six texts must be readable, but only these two must also be non-empty.
  if (!areTexts || !record.wispName || !record.fieldLabel) throw noSecret()
  const { maxLength } = record
  // The announced limit is a whole number from 1 to 4096, so a prompt cannot promise more than
  // parsePluginSecretInput takes.
  if (!Number.isSafeInteger(maxLength) || (maxLength as number) < 1 || (maxLength as number) > PLUGIN_SECRET_MAX_CHARS)
    throw noSecret()
  return { ...(record as unknown as PluginSecretPresentation) }
}

export function parsePluginConnectionPresentation(value: unknown): PluginConnectionPresentation {
  const texts = ['wispName', 'title', 'description', 'intro', 'connectionKey']
  const record = exactRecord(value, texts)
  const areTexts = record && texts.every((key) => readText(record[key], MAX_TEXT) !== null)
  // connectionKey must have the form of an id, since it is an identifier and not display text.
  if (!areTexts || !record.wispName || !oauthId(record.connectionKey)) throw noConnection()
  return { ...(record as unknown as PluginConnectionPresentation) }
}

export function parsePluginSecretInput(text: unknown): string {
  const secret = readText(text, PLUGIN_SECRET_MAX_CHARS)
  // The trim only detects blank input. The secret is returned untrimmed, as outer spaces may
  // belong to it. The bound is the general one; a presentation's own maxLength is not known here.
  if (!secret?.trim() || NOT_IN_TEXTS.test(secret)) throw noSecret()
  return secret
}

/** The bare name of a host on the public net, however people write it. */
export function normalizePluginConnectionHost(text: unknown): string {
  const typed = readText(text, 512)?.trim() ?? ''
  if (!typed || /[\s\\]/.test(typed)) throw noConnection()
  // A pasted address may be https only, with port 443 or none and no path beyond a single "/".
  const isOrigin = /^https:\/\/[A-Za-z0-9.-]+(?::443)?\/?$/i.test(typed)
  if (typed.includes('://') && !(isOrigin && URL.canParse(typed))) throw noConnection()
  // URL lowercases the hostname and drops the port. A bare "example.com:443" has no "://", keeps
  // its colon and fails isName.
  const host = typed.includes('://') ? new URL(typed).hostname : typed.toLowerCase()
  // At least two labels of 1 to 63 characters, none starting or ending with a hyphen. A trailing
  // dot is refused too.
  const isName = /^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/.test(host)
  // A dotted number passes isName, so IPv4 addresses need this separate test.
  if (host.length > 253 || !isName || /^[\d.]+$/.test(host)) throw noConnection()
  return host
}

export function parsePluginConnectionInput(value: unknown): PluginConnectionInput {
  const record = exactRecord(value, ['host', 'token'])
  // Outer whitespace is cut before the checks, so it does not count towards the length limit;
  // whitespace or control characters inside the token refuse it.
  const token = readText(record?.token)?.trim() ?? ''
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (!record || !token || token.length > MAX_TEXT || /[\u0000-\u0020\u007f]/.test(token)) throw noConnection()
  return { host: normalizePluginConnectionHost(record.host), token }
}

export function parsePluginSecretOffer(value: unknown) {
  const record = exactRecord(value, ['kind', 'state', 'presentation'])
  if (record?.kind !== 'secret-entry' || !oauthNonce(record.state)) throw noSecret()
  const presentation = parsePluginSecretPresentation(record.presentation)
  // The literal type of kind lets callers narrow a union of such messages by that field.
  return { kind: 'secret-entry' as const, state: record.state, presentation }
}
export function parsePluginSecretValue(value: unknown) {
  const record = exactRecord(value, ['kind', 'state', 'value'])
  if (record?.kind !== 'secret-value' || !oauthNonce(record.state)) throw noSecret()
  return { kind: 'secret-value' as const, state: record.state, value: parsePluginSecretInput(record.value) }
}
export function parsePluginConnectionOffer(value: unknown) {
  const record = exactRecord(value, ['kind', 'state', 'presentation'])
  if (record?.kind !== 'connection-entry' || !oauthNonce(record.state)) throw noConnection()
  const presentation = parsePluginConnectionPresentation(record.presentation)
  return { kind: 'connection-entry' as const, state: record.state, presentation }
}
export function parsePluginConnectionValue(value: unknown) {
  const record = exactRecord(value, ['kind', 'state', 'value'])
  if (record?.kind !== 'connection-value' || !oauthNonce(record.state)) throw noConnection()
  return { kind: 'connection-value' as const, state: record.state, value: parsePluginConnectionInput(record.value) }
}

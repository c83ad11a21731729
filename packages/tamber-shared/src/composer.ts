/*
 * Reads and writes the commands with which a message invokes a plugin. A typed token such as
 * `$word` or `$word@key` is parsed, matched against the enabled plugins and replaced by a
 * `[wisp:key]` directive, which `splitWispDirective` takes apart again. Text that fits no single
 * plugin passes through unchanged.
 */
import type { ComposerPlugin } from './records.ts'

/**
 * Matches only at the very start, and the token must end at whitespace or the end of the text. The
 * word cannot begin with a digit, so `$20` is no command.
 */
const TOKEN = /^[$＄¥￥]([^\s\d@][^\s@]{0,31})(?:@([A-Za-z0-9_-]{1,167}))?(?=\s|$)/
const DIRECTIVE = /^\[wisp:([A-Za-z0-9_-]{1,167})\](?:\s+|$)/

export interface WispCommandToken {
  word: string
  instanceKey?: string
}
export function parseWispCommandToken(text: string): WispCommandToken | null {
  const match = TOKEN.exec(text)
  return match?.[1] ? { word: match[1], ...(match[2] && { instanceKey: match[2] }) } : null
}
/** Without the trigger character. */
export const wispCommandTokenLength = ({ word, instanceKey }: WispCommandToken) =>
  word.length + (instanceKey ? instanceKey.length + 1 : 0)
export const parseWispCommandWord = (text: string) => parseWispCommandToken(text)?.word ?? null
export function splitWispDirective(text: string): { instanceKey: string; rest: string } | null {
  const match = DIRECTIVE.exec(text)
  // The match includes the whitespace after the bracket, so `rest` starts at the first word.
  return match?.[1] ? { instanceKey: match[1], rest: text.slice(match[0].length) } : null
}

const keyOf = (plugin: ComposerPlugin): string => plugin.instanceKey ?? plugin.manifest.id
const sameCommand = (plugin: ComposerPlugin, word: string) =>
  plugin.enabled && plugin.manifest.command?.toLowerCase() === word.toLowerCase()

/** Empty when the plugin cannot be invoked. */
export function formatWispCommandInsertion(plugin: ComposerPlugin, plugins: ComposerPlugin[]): string {
  const word = plugin.manifest.command
  // A word like `a@b` would parse, but as word `a` with key `b`, so it needs its own check.
  if (!word || !parseWispCommandToken(`$${word}`) || word.includes('@')) return ''
  // The plugin counts itself when it is enabled and listed; a second match means the word alone is
  // ambiguous and the key must be added.
  const alone = plugins.filter((other) => sameCommand(other, word)).length < 2
  return alone ? `$${word}` : `$${word}@${keyOf(plugin)}`
}
/** The text to send; unchanged when no plugin fits, or several and none is named. */
export function expandWispCommand(text: string, plugins: ComposerPlugin[]): string {
  const token = parseWispCommandToken(text)
  if (!token) return text
  // Without a key, two enabled plugins with the same command both fit, and the text is left as
  // typed.
  const fits = plugins.filter(
    (plugin) => sameCommand(plugin, token.word) && (!token.instanceKey || keyOf(plugin) === token.instanceKey),
  )
  // The 1 stands for the trigger character. For `$draft@p1 hello` the token length is 5 + 2 + 1 =
  // 8, so the cut falls at 9, right after the key.
  const rest = text.slice(1 + wispCommandTokenLength(token)).trimStart()
  // With nothing after the command, `trimEnd` removes the space behind the bracket.
  return fits.length === 1 && fits[0] ? `[wisp:${keyOf(fits[0])}] ${rest}`.trimEnd() : text
}

/** Raw text of an @-mention, as the agent reads it. */
export function serializeAtResource({ type, relPath, name }: { type: string; relPath: string; name?: string }): string {
  if (type === 'agent') return `@agent-${name ?? relPath}`
  return /\s/.test(relPath) ? `@"${relPath}"` : `@${relPath}`
}
export const slashCommandDisplayLabel = (text: string) => text

export const CLASSICAL_REPLY_STYLES = ['elegant', 'plain'] as const
export const DEFAULT_CLASSICAL_REPLY_STYLE: ClassicalReplyStyle = 'elegant'
export type ClassicalReplyStyle = (typeof CLASSICAL_REPLY_STYLES)[number]
export const isClassicalReplyStyle = (value: unknown): value is ClassicalReplyStyle =>
  CLASSICAL_REPLY_STYLES.some((style) => style === value)

import { expandWispCommand, parseWispCommandWord, splitWispDirective } from 'tamber-shared/composer'
import type { ComposerPlugin } from 'tamber-shared/records'
import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import { asRecord, matches, readFitting, readFlag, readName, readText } from '@/lib/read-record'

const COMMAND = /^\S{1,32}$/

/** One that does not fit is left out; an answer that is no list is a failed read. */
export function readComposerPlugins(reply: unknown): ComposerPlugin[] {
  if (!Array.isArray(reply)) throw new TypeError('no list of plugins')
  return readFitting(reply, (entry) => {
    const plugin = asRecord(entry)
    const manifest = asRecord(plugin?.manifest)
    const isWhole =
      manifest !== null &&
      readFlag(plugin?.enabled) !== null &&
      readName(manifest.id) !== null &&
      readName(manifest.name) !== null &&
      (manifest.command === undefined || matches(COMMAND, manifest.command)) &&
      (plugin?.namespace == null || readName(plugin.namespace) !== null) &&
      (plugin?.instanceKey === undefined || readName(plugin.instanceKey, MAX_INSTANCE_KEY) !== null) &&
      (plugin?.iconDataUrl === undefined || readText(plugin.iconDataUrl) !== null)
    return isWhole ? (plugin as ComposerPlugin) : null
  })
}
const MAX_INSTANCE_KEY = 167

/** The host is older than its plugins' commands. */
export function isComposerPluginCatalogUnsupportedError(error: unknown): boolean {
  // Some hosts say the code without its brackets.
  const code = remoteErrorCode(error) ?? /^[A-Z_]+(?=\s|$)/.exec(plainText(error))?.[0]
  return isChannelRefused({ code })
}

function plainText(error: unknown): string {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : ''
  return text.replace(/^Error invoking remote method '[^']*': Error:\s*/, '').trim()
}

/** Directives are commands that were expanded already. */
export const startsWithPluginCommand = (text: string): boolean =>
  !!parseWispCommandWord(text) && !splitWispDirective(text)

/** Turns "$word …" into what the agent reads, with the plugins of this working directory. */
export async function expandPluginText(text: string, listPlugins: () => Promise<ComposerPlugin[]>): Promise<string> {
  if (!startsWithPluginCommand(text)) return text
  try {
    return expandWispCommand(text, await listPlugins())
  } catch (error) {
    if (isComposerPluginCatalogUnsupportedError(error)) return text
    throw error
  }
}

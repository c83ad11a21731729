/*
 * Finds the plugins a message can be handed to and rewrites the composer document so that the
 * chosen one's command stands first. The functions work on the projected text to find positions
 * and then cut the nodes themselves, so quotes and other pieces survive. They return a document
 * and leave the given one unchanged.
 */
import { formatWispCommandInsertion, parseWispCommandToken, wispCommandTokenLength } from 'tamber-shared/composer'
import type { ComposerPlugin } from 'tamber-shared/records'
import {
  type ComposerDocument,
  type ComposerNode,
  composerDocumentProjectedText,
  normalizeComposerDocument,
} from '../document/composer-document'
import { detectComposerPluginTrigger, trimDocumentEnd } from './composer-trigger'

/** The plugins that a message can be handed to, narrowed by what was written. */
export function filterComposerPlugins(plugins: readonly ComposerPlugin[], query: string): ComposerPlugin[] {
  const wanted = query.trim().toLowerCase()
  return plugins.filter(({ enabled, manifest }) => {
    const { name, command } = manifest
    // A missing `enabled` counts as on; only an explicit false hides the plugin. Without a command
    // there is nothing to insert.
    if (enabled === false || !command) return false
    // The name may match anywhere, the command only at its start: "og" does not find the command
    // "log".
    return !wanted || String(name).toLowerCase().includes(wanted) || command.toLowerCase().startsWith(wanted)
  })
}

/** Opens the list of plugins by writing what opens it. */
export function appendComposerPluginTrigger(document: ComposerDocument): ComposerDocument {
  const text = composerDocumentProjectedText(document)
  if (detectComposerPluginTrigger(text)) return document
  // The sign must begin a word to be detected, so "hello" becomes "hello $", while a text ending
  // in a blank gets the bare sign.
  const trigger = text === '' || /\s$/.test(text) ? '$' : ' $'
  return normalizeComposerDocument({ version: 1, nodes: [...document.nodes, { type: 'text', text: trigger }] })
}

/** The text with which a message begins; quotes before it don't count. */
function leadingText(nodes: readonly ComposerNode[]): string {
  let text = ''
  for (const node of nodes) {
    if (node.type === 'text') text += node.text
    else if (node.type !== 'quote' || text.trim()) break
  }
  return text
}

/** Hands the message to a plugin: its command comes first, in place of the one that stood there. */
export function placeComposerPlugin(
  document: ComposerDocument,
  plugin: ComposerPlugin,
  plugins: readonly ComposerPlugin[],
): ComposerDocument {
  const insertion = formatWispCommandInsertion(plugin, [...plugins])
  if (!insertion || plugin.enabled === false) return document
  const normalized = normalizeComposerDocument(document)
  const text = composerDocumentProjectedText(normalized)
  const trigger = detectComposerPluginTrigger(text)
  // Cuts off the trigger being typed: in "fix this $gi" it starts at 9 of 12 characters, so 3 go.
  // If something other than text is in the way, the document stays whole.
  const { nodes } = (trigger && trimDocumentEnd(normalized, text.length - trigger.from)) ?? normalized
  const leading = leadingText(nodes)
  const blank = /^\s*/.exec(leading)?.[0].length ?? 0
  const token = parseWispCommandToken(leading.slice(blank))
  const isKnown = plugins.some(({ manifest }) => manifest.command?.toLowerCase() === token?.word.toLowerCase())
  // A token that matches none of the given plugins is kept as ordinary text.
  const replaced = token && isKnown ? blank + 1 + wispCommandTokenLength(token) : 0
  // Counts down over text nodes and passes quotes by, just as `leadingText` gathered them, so the
  // offset fits even when the old command is spread over several nodes.
  let left = replaced
  const rest = nodes.flatMap((node) => {
    if (left === 0 || node.type !== 'text') return node
    const taken = Math.min(left, node.text.length)
    left -= taken
    return taken < node.text.length ? { ...node, text: node.text.slice(taken) } : []
  })
  // The blank behind a replaced command is used again; one is added where none follows, also at
  // the end of the text.
  const gap = /\s/.test(leading[replaced] ?? '') ? '' : ' '
  return normalizeComposerDocument({ version: 1, nodes: [{ type: 'text', text: insertion + gap }, ...rest] })
}

import { type ComposerDocument, type ComposerNode, normalizeComposerDocument } from '../document/composer-document'

/** What the user has begun to write that a list can finish. */
export interface ComposerTrigger {
  kind: 'slash' | 'at'
  /** Where the trigger's character stands. */
  from: number
  query: string
}

/** What was written letter by letter; a piece that stands there already is not begun anew. */
export const composerTypedText = ({ nodes }: ComposerDocument): string =>
  nodes
    .map((node) => (node.type === 'quote' ? '' : node.type === 'text' && !node.slashCommand ? node.text : '\ufffc'))
    .join('')

const PLUGIN_TRIGGERS = '$＄¥￥'

/** A command stands at the very start of a message; a file or agent behind an "@" at its end. */
export function detectComposerTrigger(text: string): ComposerTrigger | null {
  const slash = /^\s*\/(\S*)$/.exec(text)
  if (slash) return { kind: 'slash', from: text.indexOf('/'), query: slash[1] ?? '' }
  const at = /(?:^|\s)@(\S*)$/.exec(text)
  return at ? { kind: 'at', from: text.length - (at[1] ?? '').length - 1, query: at[1] ?? '' } : null
}

export function detectComposerPluginTrigger(text: string): { from: number; query: string } | null {
  const word = /\S+$/u.exec(text)?.[0]
  if (!word || !PLUGIN_TRIGGERS.includes(word[0] as string)) return null
  return { from: text.length - word.length, query: word.slice(1) }
}

/** The document without so many characters of text at its end; null when something else stands in the way. */
export function trimDocumentEnd({ nodes }: ComposerDocument, length: number): ComposerDocument | null {
  const kept: ComposerNode[] = []
  let left = length
  for (const node of [...nodes].reverse()) {
    if (left === 0 || node.type === 'quote') kept.unshift(node)
    else if (node.type !== 'text') return null
    else {
      const taken = Math.min(left, node.text.length)
      left -= taken
      if (taken < node.text.length) kept.unshift({ ...node, text: node.text.slice(0, node.text.length - taken) })
    }
  }
  return left > 0 ? null : normalizeComposerDocument({ version: 1, nodes: kept })
}

/** Puts a piece where its trigger was written, with room to go on. */
export function completeTrigger(document: ComposerDocument, piece: ComposerNode): ComposerDocument {
  // As it stands now: the user may have typed on since the list was drawn.
  const trigger = detectComposerTrigger(composerTypedText(document))
  const begun = trigger ? trimDocumentEnd(document, trigger.query.length + 1) : null
  return normalizeComposerDocument({
    version: 1,
    nodes: [...(begun ?? document).nodes, piece, { type: 'text', text: ' ' }],
  })
}

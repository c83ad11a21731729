import type { ComposerDocument } from '../../composer/document/composer-document'
import { appendComposerNode, mentionComposerNode } from '../../composer/document/document-editing'
import type { ChatPathTarget } from '../../rich-text/links/chat-file-path-context'
import { chatFileChipMenuTitle } from './file-chip-menu-rows'

/** Adds a path to a message, once. */
export function mentionPath(document: ComposerDocument, target: ChatPathTarget): ComposerDocument {
  const relPath = target.relPath ?? target.absPath
  const type = target.kind === 'directory' ? 'dir' : 'file'
  const mention = mentionComposerNode({ type, relPath, name: chatFileChipMenuTitle(target) })
  const isThere = document.nodes.some((node) => 'raw' in node && 'raw' in mention && node.raw === mention.raw)
  if (isThere) return document
  const last = document.nodes.at(-1)
  const needsBlank = last !== undefined && !(last.type === 'text' && /\s$/.test(last.text))
  const apart = needsBlank ? appendComposerNode(document, { type: 'text', text: ' ' }) : document
  return appendComposerNode(appendComposerNode(apart, mention), { type: 'text', text: ' ' })
}

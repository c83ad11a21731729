import type { ComposerDocument } from '../../composer/document/composer-document'
import { mentionPath } from '../../composer/drafts/add-path-to-draft'
import type { ChatPathTarget } from '../../rich-text/links/chat-file-path-context'
import { chatFileChipMenuTitle } from './file-chip-menu-rows'

/** Adds a path that the conversation names to the message. */
export const mentionChatPath = (document: ComposerDocument, target: ChatPathTarget): ComposerDocument =>
  mentionPath(document, {
    type: target.kind === 'directory' ? 'dir' : 'file',
    relPath: target.relPath ?? target.absPath,
    name: chatFileChipMenuTitle(target),
  })

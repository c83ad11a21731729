/*
 * Builds the list of menu items for a message from a set of flags. A fixed table ties each action
 * to its flag, translation key and image, and its row order is the menu's order.
 */
import { i18n } from '@/i18n/i18n'

export type MessageMenuAction = 'side-chat' | 'add-to-chat' | 'copy-link' | 'edit' | 'rewind' | 'delete'
export interface MessageMenuItem {
  id: MessageMenuAction
  label: string
  image: string
  destructive: boolean
  separatorBefore: boolean
}
export interface MessageMenuFlags {
  canSideChat?: boolean
  canAddToChat?: boolean
  canCopyLink?: boolean
  canEditInMenu?: boolean
  canRewind?: boolean
  canDelete?: boolean
}

const ENTRIES: readonly [MessageMenuAction, keyof MessageMenuFlags, label: string, image: string][] = [
  ['side-chat', 'canSideChat', 'session.sideChat.ask', 'zephyn-message-square-plus'],
  ['add-to-chat', 'canAddToChat', 'session.messageMenu.addToChat', 'zephyn-message-square-plus'],
  ['copy-link', 'canCopyLink', 'session.messageMenu.copyLink', 'zephyn-link-2'],
  ['edit', 'canEditInMenu', 'message.renderer.controlEdit', 'zephyn-pencil'],
  ['rewind', 'canRewind', 'session.messageMenu.rewind', 'zephyn-undo-2'],
  ['delete', 'canDelete', 'session.messageMenu.deleteOne', 'zephyn-trash-2'],
]

/** What can be done with a message, in its fixed order. */
export function buildMobileMessageMenu(flags: MessageMenuFlags): MessageMenuItem[] {
  // The index counts the items left after the filter. With edit and delete allowed, delete is at 1
  // and gets a separator; alone it is at 0 and gets none, as nothing stands above it. Labels are
  // translated during this call, so a change of language needs a new list.
  return ENTRIES.filter(([, flag]) => flags[flag]).map(([id, , label, image], index) => {
    const destructive = id === 'delete'
    return { id, label: i18n.t(label), image, destructive, separatorBefore: destructive && index > 0 }
  })
}

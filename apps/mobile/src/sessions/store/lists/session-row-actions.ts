/*
 * Decides what a session's row offers: the entries of its menu, the patch behind a swipe, and
 * which row stands open. The menu is built anew from the pinned time and status on each call, so
 * its labels follow the current language.
 */
import type { SessionPatch } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { mobileSessionBulkPatch } from '../../session-actions/session-bulk-patch'

export type SessionRowAction = 'rename' | 'pin' | 'unpin' | 'archive' | 'restore' | 'delete'
export interface SessionMenuItem {
  action: SessionRowAction
  label: string
  destructive?: true
}

export function pinToggleAction(pinnedAt: unknown): SessionMenuItem {
  // Any empty value, null and undefined included, counts as not pinned.
  return pinnedAt
    ? { action: 'unpin', label: i18n.t('session.menu.unpin') }
    : { action: 'pin', label: i18n.t('session.menu.pin') }
}

export function statusToggleAction(status: unknown): SessionMenuItem {
  // Every status but archived, even a missing one, offers archiving.
  return status === 'archived'
    ? { action: 'restore', label: i18n.t('session.menu.restore') }
    : { action: 'archive', label: i18n.t('session.menu.archive') }
}

export function buildSessionActionMenu(pinnedAt: unknown, status: unknown): SessionMenuItem[] {
  return [
    { action: 'rename', label: i18n.t('session.menu.renameAction') },
    pinToggleAction(pinnedAt),
    statusToggleAction(status),
    { action: 'delete', label: i18n.t('session.menu.deleteConversation'), destructive: true },
  ]
}

export function swipeActionPatch(action: string, now: number = Date.now()): SessionPatch {
  return mobileSessionBulkPatch(action, now)
}

export interface SwipeRowRegistry {
  onRowOpen(key: string, close: () => void): void
  onRowClose(key: string): void
  /** False when none was open. */
  closeOpenRow(): boolean
}

/** At most one row of a list is swiped open. */
export function createSwipeRowRegistry(): SwipeRowRegistry {
  let open: { key: string; close: () => void } | null = null
  return {
    onRowOpen(key, close) {
      const before = open
      // The new row is noted before the old one is closed. If closing row a reports back through
      // onRowClose('a'), b is already held and stays; a row that opens again only renews its close
      // function.
      open = { key, close }
      if (before && before.key !== key) before.close()
    },
    onRowClose(key) {
      if (open?.key === key) open = null
    },
    closeOpenRow() {
      const before = open
      // Emptied first, so a close that reports back finds nothing to undo.
      open = null
      before?.close()
      return before !== null
    },
  }
}

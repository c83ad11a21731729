/*
 * Turns an installer phase into what the update sheet shows, as plain data without any rendering.
 * A phase names just what differs from a quiet sheet, while the way to dismiss it comes from the
 * installer's module.
 */
import { type AndroidInstallPhase, androidUpdateDismissAction } from '../installer/android-installer'

export interface AndroidUpdatePresentation {
  note: 'permission' | 'denied' | 'error' | null
  /** A share from 0 to 1; null for one that nobody knows. */
  progress: { value: number | null; label: 'downloading' | 'installing' } | null
  ready: boolean
  primary: { label: 'updateNow' | 'grantAndUpdate' | 'grantAgain' | 'install' | 'retry'; busy: boolean } | null
  dismiss: 'cancel' | 'later'
  browser: boolean
}

const QUIET = { note: null, progress: null, ready: false, primary: null, browser: false }
const button = (label: NonNullable<AndroidUpdatePresentation['primary']>['label'], busy = false) => ({
  primary: { label, busy },
})

/** What the sheet says in each phase. */
export function presentAndroidUpdate(phase: AndroidInstallPhase, progress: number | null): AndroidUpdatePresentation {
  // The Record type makes a phase without an entry a compile error. Only downloading passes the
  // progress on; installing shows a full bar whatever the progress says.
  const shown: Record<AndroidInstallPhase, Partial<AndroidUpdatePresentation>> = {
    idle: {},
    offer: button('updateNow'),
    permission: button('updateNow', true),
    'permission-required': { note: 'permission', browser: true, ...button('grantAndUpdate') },
    'permission-denied': { note: 'denied', browser: true, ...button('grantAgain') },
    downloading: { progress: { value: progress, label: 'downloading' } },
    installing: { progress: { value: 1, label: 'installing' } },
    ready: { ready: true, browser: true, ...button('install') },
    error: { note: 'error', browser: true, ...button('retry') },
  }
  // Later spreads win, so downloading replaces the quiet null progress but keeps ready false and
  // has no primary button.
  return { ...QUIET, ...shown[phase], dismiss: androidUpdateDismissAction(phase) }
}

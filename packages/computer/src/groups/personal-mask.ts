/*
 * Works out the next state of a mask from one action and hands back a new object, leaving the
 * given one as it was. The companion check comes in as a function, so nothing here has to look
 * into a group.
 */
import { isRecord } from 'tamber-shared/is-record'
import type { OpenRecord } from 'tamber-shared/records'

interface MaskSettings {
  companionId: string
  enabled: boolean
  [name: string]: unknown
}
/** How a companion answers in one group for somebody who is away. */
export interface Mask {
  revision: number
  status: 'enabled' | 'off' | 'paused' | 'waiting'
  manualRunning: boolean
  settings: MaskSettings
  digestStatus?: 'done'
}

/** Null for what can't be done with a mask. */
export function changeMask(mask: Mask, action: OpenRecord, isCompanion: (id: unknown) => boolean): Mask | null {
  switch (action.type) {
    case 'save': {
      const { settings } = action
      if (!isRecord(settings) || !isCompanion(settings.companionId)) return null
      // Only a literal true enables: a missing field or the text 'true' gives 'off'.
      const status = settings.enabled === true ? 'enabled' : 'off'
      // Saving alone raises the revision, say from 1 to 2; the other actions keep it.
      return { ...mask, status, revision: mask.revision + 1, settings: settings as MaskSettings }
    }
    case 'participate':
      return { ...mask, status: 'paused' }
    case 'resume':
      return { ...mask, status: 'enabled', manualRunning: true }
    case 'stop':
      return { ...mask, status: 'waiting', manualRunning: false }
    case 'digest':
      return { ...mask, digestStatus: 'done' }
    default:
      return null
  }
}

/*
 * Describes what a page builder gets for reading and changing one companion, and adds two helpers
 * for labels and switches.
 */
import type { Teammate } from '../../data/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import type { PageField, Words } from './page.ts'
import type { StoredProfile } from './stored-profile.ts'

/** What a page may look at and change. */
export interface PageDesk {
  desktop: Desktop
  mate: Teammate
  profile: StoredProfile
  /**
   * Takes only the fields that change. An array such as memories replaces the stored one whole.
   */
  change(changes: Partial<StoredProfile>): void
  changeMate(changes: Partial<Teammate>): void
  remove(): void
}

export const words = (fallback: string, chinese: string): Words => ({ fallback, translations: { 'zh-CN': chinese } })
export const toggle = (id: string, label: Words): PageField => ({ id, label, kind: 'toggle' })

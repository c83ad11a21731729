import type { Desktop, PushToPhones } from '../desktop.ts'
import type { HostStore } from './store.ts'

export const TEAMMATES = 'teammates'
export const SETUP_STAGES = ['profile', 'skills', 'avatar', 'welcome', 'ready', 'failed'] as const

/** A helper that lives on this computer and has a conversation of its own. */
export interface Teammate {
  id: string
  name: string
  about: string
  emoji: string
  /** Where its picture lies; missing while it has none but its sign. */
  picture?: string
  sessionId: string
  /** Conversations that went on elsewhere. */
  earlier?: string[]
  /** Conversations that hang on a message of another one. */
  threads?: { sessionId: string; rootSessionId: string; rootClientId: string }[]
  /** The tasks that it keeps an eye on. */
  follows?: string[]
  /** How far its setup is; missing once it is ready. Each look takes it one step further. */
  stage?: (typeof SETUP_STAGES)[number]
  /** Its record in lists can't be read. */
  isSpoilt?: boolean
}

export const teammatesOf = (store: HostStore): Teammate[] => store.value<Teammate[]>(TEAMMATES, [])

export const findTeammate = (store: HostStore, id: unknown): Teammate | undefined =>
  teammatesOf(store).find((mate) => mate.id === id)

/** For what phones don't show in their lists. */
export function noteOnTeammate(store: HostStore, id: string, changes: Partial<Teammate>): void {
  const changed = teammatesOf(store).map((mate) => (mate.id === id ? { ...mate, ...changes } : mate))
  store.setValue(TEAMMATES, changed)
}

type Told = Pick<Desktop, 'store' | 'push'>

export const tellTeammatesChanged = (push: PushToPhones): void =>
  push('tamber:remote-resources:changed', { collectionId: TEAMMATES })

export function saveTeammates(desktop: Told, mates: readonly Teammate[]): void {
  desktop.store.setValue(TEAMMATES, mates)
  tellTeammatesChanged(desktop.push)
}

export function patchTeammate(desktop: Told, id: string, changes: Partial<Teammate>): void {
  noteOnTeammate(desktop.store, id, changes)
  tellTeammatesChanged(desktop.push)
}

/*
 * Keeps what people have set about each companion, as one record in the store with companion ids
 * as keys. Reading gives the saved profile or builds a starting one, which isn't stored until
 * something is saved. Each save writes the whole record again with the one profile replaced and
 * its revision raised.
 */
import type { HostStore } from '../../data/store.ts'
import { gardenMemories } from './garden-memories.ts'

export interface Memory {
  id: string
  kind: MemoryKind
  title: string
  body: string
  at: number
  /**
   * Counts the changes to this memory alone, apart from the profile's revision.
   */
  revision: number
}
/**
 * The list page shows its panels in this order, and the type below is derived from it, so a new
 * kind also needs a name there.
 */
export const MEMORY_KINDS = ['garden', 'people', 'habits'] as const
export type MemoryKind = (typeof MEMORY_KINDS)[number]

/** What it can do, or what it is connected with. */
export interface Ability {
  id: string
  name: string
  body: string
  isOn: boolean
}

/** Everything that people can set about a companion. */
export interface StoredProfile {
  /** Counts its changes. */
  revision: number
  soul: string
  tone: string
  writesFirst: boolean
  modelChain: string
  followsDefault: boolean
  learns: boolean
  remembers: boolean
  portrait: string
  /** Base64 of a JPEG; empty for one of the computer's portraits. */
  picture: string
  skills: Ability[]
  connections: Ability[]
  memories: Memory[]
  automations: Record<string, boolean>
  /** When it may remind of the strawberries; null until the user has answered. */
  strawberries: string | null
}

const PROFILES = 'companion profiles'
/**
 * New profiles share these arrays rather than copies of them, so a change has to build a new
 * array.
 */
const SKILLS: Ability[] = [
  { id: 'repotting', name: 'Repotting', body: 'Wait until roots show below. One size up, no more.', isOn: true },
  { id: 'cuttings', name: 'Taking cuttings', body: 'Below a node, in the morning, into water for a week.', isOn: true },
]
const CONNECTIONS: Ability[] = [
  { id: 'garden-club', name: 'Lark: Garden club', body: 'Hello! Ask me anything about plants.', isOn: true },
  { id: 'weather', name: 'Weather station', body: '', isOn: false },
]
const CHAIN = [
  { harness: 'claude', model: 'sonnet-5', providerId: 'anthropic', effort: 'high', fastMode: false },
  { harness: 'pi', model: 'deepseek-v5', providerId: 'deepseek', effort: '', fastMode: false },
]

/**
 * Only "fern" starts with a character, skills, connections and memories. Any other companion
 * starts bare, follows the default model, and has "never" for the strawberries, so that question
 * doesn't count as open.
 */
function newProfile(companionId: string, now: number): StoredProfile {
  const isFern = companionId === 'fern'
  return {
    ...{ revision: 1, tone: 'warm', writesFirst: false, learns: true, remembers: true, portrait: '', picture: '' },
    soul: isFern ? 'Patient, a little vain, and sure that most problems are water.' : '',
    modelChain: JSON.stringify(isFern ? CHAIN : []),
    followsDefault: !isFern,
    skills: isFern ? SKILLS : [],
    connections: isFern ? CONNECTIONS : [],
    memories: isFern ? gardenMemories(now) : [],
    strawberries: isFern ? null : 'never',
    automations: isFern ? { morning: true, frost: true, order: false } : {},
  }
}

export function profileOf(store: HostStore, companionId: string, now: number): StoredProfile {
  // Until the first save, each call builds the profile again, and the times of its memories move
  // along with now.
  return store.value<Record<string, StoredProfile>>(PROFILES, {})[companionId] ?? newProfile(companionId, now)
}

export function saveProfile(store: HostStore, companionId: string, profile: StoredProfile): void {
  // Callers pass the revision they have read and don't raise it themselves: a new profile has 1
  // and is stored with 2.
  const kept = { ...profile, revision: profile.revision + 1 }
  store.setValue(PROFILES, { ...store.value<Record<string, StoredProfile>>(PROFILES, {}), [companionId]: kept })
}

export function forgetProfile(store: HostStore, companionId: string): void {
  // Takes the key out instead of storing an empty profile, so the next read starts again from
  // newProfile with revision 1.
  const { [companionId]: _, ...others } = store.value<Record<string, StoredProfile>>(PROFILES, {})
  store.setValue(PROFILES, others)
}

/*
 * Makes a new companion, with a conversation, a profile and an entry among the teammates, all tied
 * together by one id. `addCompanion` checks neither the name nor the picture. A caller therefore
 * asks `hasCompanionNamed` first and passes the picture through `keepPicture`.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { saveTeammates, type Teammate, teammatesOf } from '../../data/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import { profileOf, type StoredProfile, saveProfile } from '../profile/stored-profile.ts'

export interface NewCompanion {
  name: string
  about: string
  /** As `keepPicture` has kept it. */
  picture: KeptPicture
  profile?: Partial<StoredProfile>
}
/**
 * One picture in two forms: the profile stores the base64 text, the teammate's entry the address.
 */
export type KeptPicture = { base64: string; address: string } | null

/**
 * 'Fern' and ' fern ' count as the same name.
 */
const sameName = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase()

export const hasCompanionNamed = ({ store }: Desktop, name: string): boolean =>
  teammatesOf(store).some((mate) => sameName(mate.name, name))

/** Null for nothing, and for what is no picture. */
export async function keepPicture({ blobs }: Desktop, base64: unknown): Promise<KeptPicture> {
  const bytes = typeof base64 === 'string' && base64 !== '' ? decodeBase64(base64) : null
  if (!bytes) return null
  return { base64: String(base64), address: await blobs.keep(bytes, 'face.jpg') }
}

/** Moves in with a conversation of its own; gives its id. */
export function addCompanion(desktop: Desktop, { name, about, picture, profile }: NewCompanion): string {
  const { store, sessions, options } = desktop
  const id = globalThis.crypto.randomUUID()
  const companion = { id, name, role: 'conversation' }
  const { id: sessionId } = sessions.create({ title: name, source: 'bot', workspaceKind: 'dialogue', companion })
  sessions.writeAlone(sessionId, { role: 'assistant', content: `Hello, I am ${name}.` })
  // Later spreads win: the profile's starting values, then what the caller gave, then the picture.
  // A null picture spreads nothing.
  saveProfile(store, id, {
    ...profileOf(store, id, options.clock.now()),
    ...profile,
    ...(picture && { picture: picture.base64 }),
  })
  const mate: Teammate = { id, name, about, emoji: '🌱', sessionId, ...(picture && { picture: picture.address }) }
  // Saved last, so the companion is listed only when its conversation and profile exist.
  saveTeammates(desktop, [...teammatesOf(store), mate])
  return id
}

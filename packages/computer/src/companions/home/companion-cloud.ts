import type { SessionRecord } from 'tamber-shared/records'
import type { HostStore, NewMessage } from '../../data/store.ts'
import { findTeammate, type Teammate } from '../../data/teammates.ts'
import { profileOf, type StoredProfile } from '../profile/stored-profile.ts'

/** A companion of the account that lives in the cloud and works on one of its computers. */
export interface HousedCompanion {
  botId: string
  homeDeviceId: string | null
  /** The computer that has all it knows; the old home, until the new one has fetched that. */
  holderId: string | null
}
/** All that a companion takes along. */
export interface Luggage {
  mate: Teammate
  profile: StoredProfile
  session: SessionRecord
  messages: NewMessage[]
}

/** What the cloud does for the companions of this computer's owner. */
export interface HostCompanionCloud {
  companions(): HousedCompanion[]
  /** Takes effect only while it lives at `from`. Gives its home afterwards. */
  move(botId: string, from: string | null, to: string): string | null
  /** This computer becomes the holder, and is given what the last one had; null where there is nothing. */
  takeOver(botId: string): Luggage | null
  /** Returns its own unsubscribe. */
  onMoved(listener: () => void): () => void
}

export function packCompanion(store: HostStore, botId: string): Luggage | null {
  const mate = findTeammate(store, botId)
  const session = mate && store.session(mate.sessionId)
  if (!session) return null
  // Their ids are those of the computer that wrote them; the other names are for everybody.
  const messages = store.messages(session.id).map(
    ({ role, content, clientId, toolUseId, agentMeta, createdAt }): NewMessage => ({
      ...{ role, content, clientId, createdAt },
      ...(toolUseId && { toolUseId }),
      ...(agentMeta && { agentMeta }),
    }),
  )
  return { mate, session, messages, profile: profileOf(store, botId, Date.parse(store.time())) }
}

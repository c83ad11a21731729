/*
 * Keeps the teammates of this computer in step with where the cloud says they live. `look` goes
 * through the companions of the account: one that lives here but is not held here yet is taken
 * over and settled in, and one that another computer holds is let go if it is still listed here.
 * It runs once at the start, which catches up on moves made meanwhile, and again whenever the
 * cloud tells of a move.
 */
import { findTeammate, saveTeammates, type Teammate, teammatesOf } from '../../data/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import { forgetProfile, saveProfile } from '../profile/stored-profile.ts'
import type { Luggage } from './companion-cloud.ts'

/** Takes in the companions that move to this computer and lets those go that have left it. Returns its own end. */
export function followCompanionHomes(desktop: Desktop): () => void {
  const { store, options, agents, sessions } = desktop
  const { companionCloud: cloud, deviceId } = options
  if (!cloud) return () => {}
  const without = (mate: Teammate) => teammatesOf(store).filter(({ id }) => id !== mate.id)

  function settleIn({ mate, session, messages, profile }: Luggage): void {
    const { title, source, companion, model, providerId, effort, agentKind, permissionMode } = session
    const kept = { title, source, companion, model, providerId, effort, agentKind, permissionMode }
    const place = { workspaceKind: 'dialogue', projectDir: null, workingDir: desktop.files.root }
    const { id: sessionId } = sessions.create({ ...kept, ...place })
    store.transaction(() => {
      for (const message of messages) store.saveMessage(sessionId, message)
    })
    sessions.patch(sessionId, { ...sessions.summary(sessionId), updatedAt: session.updatedAt })
    saveProfile(store, mate.id, profile)
    // What it has to do with other tasks stays with these, on the computer that it came from.
    const { earlier: _earlier, threads: _threads, follows: _follows, ...self } = mate
    // Any entry with the same id is dropped first, so a companion that comes back replaces its old
    // entry. It points to the session just created here, not to that of the old computer.
    saveTeammates(desktop, [...without(mate), { ...self, sessionId }])
  }
  function letGo(mate: Teammate): void {
    void agents.stop(mate.sessionId)
    saveTeammates(desktop, without(mate))
    forgetProfile(store, mate.id)
    sessions.patch(mate.sessionId, { status: 'deleted' })
  }

  const look = () => {
    for (const { botId, homeDeviceId, holderId } of cloud.companions()) {
      if (homeDeviceId === deviceId && holderId !== deviceId) {
        const luggage = cloud.takeOver(botId)
        if (luggage) settleIn(luggage)
      } else if (holderId !== null && holderId !== deviceId) {
        // The holder decides here, not the home: after a move from `desk` to `attic`, `desk` keeps
        // everything while it is still the holder, so that `attic` can fetch it.
        const left = findTeammate(store, botId)
        if (left) letGo(left)
      }
    }
  }
  look()
  return cloud.onMoved(look)
}

import type { Teammate } from '../../collections/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import { forgetProfile, saveProfile } from '../profile/stored-profile.ts'
import type { Luggage } from './companion-cloud.ts'

const TEAMMATES = 'teammates'

/** Takes in the companions that move to this computer and lets those go that have left it. Returns its own end. */
export function followCompanionHomes(desktop: Desktop): () => void {
  const { store, options, agents, sessions, push } = desktop
  const { companionCloud: cloud, deviceId } = options
  if (!cloud) return () => {}
  const teammates = () => store.value<Teammate[]>(TEAMMATES, [])
  const save = (mates: readonly Teammate[]) => {
    store.setValue(TEAMMATES, mates)
    push('tamber:remote-resources:changed', { collectionId: TEAMMATES })
  }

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
    save([...teammates().filter(({ id }) => id !== mate.id), { ...self, sessionId }])
  }
  function letGo(mate: Teammate): void {
    void agents.stop(mate.sessionId)
    save(teammates().filter(({ id }) => id !== mate.id))
    forgetProfile(store, mate.id)
    sessions.patch(mate.sessionId, { status: 'deleted' })
  }

  const look = () => {
    for (const { botId, homeDeviceId, holderId } of cloud.companions()) {
      if (homeDeviceId === deviceId && holderId !== deviceId) {
        const luggage = cloud.takeOver(botId)
        if (luggage) settleIn(luggage)
      } else if (holderId !== null && holderId !== deviceId) {
        const left = teammates().find(({ id }) => id === botId)
        if (left) letGo(left)
      }
    }
  }
  look()
  return cloud.onMoved(look)
}

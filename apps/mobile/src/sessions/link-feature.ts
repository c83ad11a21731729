/*
 * Loading this module wires the session store up, before anything calls into it: it joins the
 * store and the remote history views to the mirror, and hands the jank metrics a way to measure
 * the store. The exported feature then adds one push handler and the clean-up for a device's
 * cached palettes.
 */
import type { LinkFeature } from '@/device-link/link-features'
import { setRemoteSessionStoreSizeSource } from '@/device-link/provider/metering/jank-metrics'
import { connectSessionMirror } from '@/device-link/provider/session-mirror'
import { evictComposerPaletteCacheForDevice } from './composer/palettes/palette-cache'
import { remoteHistoryViews } from './history-view/reads/remote-history-views'
import { noteHostDefaultsChanged } from './new-session/runtime/host-defaults'
import { remoteSessionStore } from './store/remote-session-store'

connectSessionMirror(remoteSessionStore, remoteHistoryViews)
// A function rather than a number, so each call counts the store as it stands then: two sessions
// holding 3 and 5 messages give 2 and 8.
setRemoteSessionStoreSizeSource(() => {
  const sessions = remoteSessionStore.getSessions()
  const messages = sessions.reduce((sum, { id }) => sum + remoteSessionStore.getMessages(id).length, 0)
  return { sessions: sessions.length, messages }
})

/** What is pushed about a session reaches the store by the mirror. */
export const sessionsOfComputers: LinkFeature = {
  pushes: { 'tamber:new-tamber-draft:changed': { to: noteHostDefaultsChanged } },
  evict: evictComposerPaletteCacheForDevice,
}

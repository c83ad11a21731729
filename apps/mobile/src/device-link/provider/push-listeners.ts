/*
 * Passes pushes from remote computers on to whoever subscribed, with one listener set for each
 * kind of news. Most sets are exported whole, so the code that routes pushes emits on them
 * directly, while other code can use the exported subscribe functions. Credential switches and
 * file browser events keep their sets private: their dispatch functions check the untyped data
 * first and drop what does not fit.
 */
import type { RemoteResourceChangedPayload } from 'tamber-shared/remote-resource-requests'
import { Listeners } from '@/lib/listeners'
import { asRecord, readName, readOneOf, readText } from '@/lib/read-record'

/**
 * Who wants to hear of which push. A listener's failure is not swallowed here: it ends the routing of that push, and the
 * client logs it with the frame.
 */
class PushListeners<Args extends unknown[]> {
  private readonly listeners = new Listeners<Args>()

  /**
   * An arrow function in a field keeps its this, which lets the exports below hand it out detached
   * from its object.
   */
  subscribe = (listener: (...args: Args) => void): (() => void) => this.listeners.add(listener)
  emit(...args: Args): void {
    for (const call of this.listeners.calls()) call(...args)
  }
}

export const taskTagsChanged = new PushListeners<[deviceId: string, tags: unknown]>()
export const subscriptionAccountsChanged = new PushListeners<[deviceId: string]>()
export const favoritesChanged = new PushListeners<[deviceId: string]>()
export const projectAliasesChanged = new PushListeners<[deviceId: string]>()
export const brumeWorkerChanged = new PushListeners<[deviceId: string, leadSessionId: string]>()
export const botMessagesChanged = new PushListeners<[deviceId: string, channel: string, data: unknown]>()
export const remoteResourceChanged = new PushListeners<[deviceId: string, change: RemoteResourceChangedPayload]>()
export const agentsChanged = new PushListeners<[deviceId: string]>()

export const subscribeRemoteTaskTagsChanged = taskTagsChanged.subscribe
export const subscribeRemoteSubscriptionAccountsChanged = subscriptionAccountsChanged.subscribe
export const subscribeRemoteFavoritesChanged = favoritesChanged.subscribe
export const subscribeRemoteProjectAliasesChanged = projectAliasesChanged.subscribe
export const subscribeRemoteBrumeWorkerChanged = brumeWorkerChanged.subscribe
export const subscribeRemoteBotMessagesChanged = botMessagesChanged.subscribe

export type CredentialSwitchOutcome =
  | { deviceId: string; sessionId: string; kind: 'applied' }
  | { deviceId: string; sessionId: string; kind: 'failed'; reason: 'apply-failed' | 'rollback-failed' }

/**
 * Not exported, so every outcome that listeners get has passed the checks in the dispatcher.
 */
const credentialSwitchOutcomes = new PushListeners<[CredentialSwitchOutcome]>()
export const subscribeCredentialSwitchOutcome = credentialSwitchOutcomes.subscribe

/** Offered every push; all but the two channels of its own pass by. */
export function dispatchCredentialSwitchOutcome(deviceId: string, channel: string, data: unknown): void {
  const isApplied = channel === 'tamber:session-credential-switch-applied'
  // Tested before the data is touched, because pushes of unrelated channels and shapes arrive here
  // as well.
  if (!deviceId || (!isApplied && channel !== 'tamber:session-credential-switch-failed')) return
  const record = asRecord(data)
  const sessionId = readName(record?.sessionId)
  if (!sessionId) return
  if (isApplied) {
    credentialSwitchOutcomes.emit({ deviceId, sessionId, kind: 'applied' })
    return
  }
  // A failure needs one of the two known reasons; with another or none, listeners hear nothing. An
  // applied switch was sent above without looking at a reason.
  const reason = readOneOf(record?.reason, ['apply-failed', 'rollback-failed'])
  if (reason) credentialSwitchOutcomes.emit({ deviceId, sessionId, kind: 'failed', reason })
}

/** Does not say on which computer: the viewer compares the folder it shows. */
export interface FileBrowserWatchEvent {
  workdir: string
  relPath?: string
}

const fileBrowserWatchEvents = new PushListeners<[FileBrowserWatchEvent]>()
export const onFileBrowserWatchEvent = fileBrowserWatchEvents.subscribe

export function dispatchFileBrowserWatchEvent(data: unknown): void {
  const record = asRecord(data)
  const workdir = readName(record?.workdir)
  // Without a folder no viewer could tell whether the event concerns it, so it is dropped.
  if (!workdir) return
  const relPath = readText(record?.relPath)
  // An unreadable relPath is left out instead of passed as null: the event then names the folder
  // alone.
  fileBrowserWatchEvents.emit(relPath === null ? { workdir } : { workdir, relPath })
}

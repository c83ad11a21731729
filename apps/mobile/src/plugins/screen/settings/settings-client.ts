/*
 * Fetches the settings document through a remote resource call, then opens a sealed session for it
 * and sends commands through that. A command first makes sure that the session is still fresh,
 * opening another if not, and counts itself as pending on it. A replaced session lives on until
 * its last pending request is settled. Paths asked for with fetch are checked against the allowed
 * endpoints, and a sign-in takes a detour over the phone. After close, commands are refused.
 */
import {
  oauthId,
  oauthWispId,
  type PluginOauthAction,
  parsePluginOauthAction,
} from 'tamber-shared/plugin-channel/records'
import {
  PLUGIN_SETTINGS_ACTION,
  type PluginSettingsCommand,
  type PluginSettingsMethod,
  parsePluginSettingsRequest,
} from 'tamber-shared/plugin-channel/settings'
import { PLUGIN_COLLECTION, PLUGIN_KIND } from 'tamber-shared/plugin-records/surfaces'
import { REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { SingleFlight } from '@/lib/single-flight'
import { describeClient } from '@/resources/remote-resource-client'
import type { PluginOauthSession } from '../../sealed-session/plugin-oauth-session'
import { type PluginSettingsDocument, parsePluginSettingsDocument } from './settings-document'
import { isConnectPath, isPluginSettingsFetch } from './settings-endpoints'

/**
 * Age and use are checked only when a command is about to leave; no timer ends a session.
 */
const SESSION_LIFE_MS = 240_000
const SESSION_REQUESTS = 1_000
const PRIMITIVES = ['status', 'markdown', 'action', 'form', 'list']
const unavailable = () => new CodedError('PLUGIN_SETTINGS_UNAVAILABLE')

export interface PluginSettingsIdentity {
  deviceId: string
  instanceId: string
  /** As the phone knows the plugin's approval: the computer refuses another. */
  expectedInstalledApproval: string
}
export interface PluginSettingsPorts {
  identity: PluginSettingsIdentity
  /** Throws once nobody waits any more. */
  assertCurrent(): void
  /** The same for what must still be said when the screen has gone. */
  assertCleanupCurrent?(): void
  invokeTarget(channel: string, args: unknown[]): Promise<unknown>
  openSession(action: PluginOauthAction): Promise<PluginOauthSession>
  onAuthorize?(action: PluginOauthAction): Promise<void>
  now?(): number
}
/** It may have been done all the same. */
export const isOutcomeUnknown = (error: unknown): boolean => asRecord(error)?.settingsOutcome === 'unknown'
export type PluginSettingsClient = Awaited<ReturnType<typeof openPluginSettingsClient>>

/**
 * A session with what decides its end: it is disposed of once it is retired and nothing is pending
 * on it.
 */
interface Slot {
  session: PluginOauthSession
  pending: number
  isRetired: boolean
}

/** Speaks for a settings page with its computer, over sealed sessions that take turns under it. */
export async function openPluginSettingsClient(ports: PluginSettingsPorts) {
  const { identity, now = Date.now } = ports
  const { deviceId, instanceId, expectedInstalledApproval } = identity
  // Refused before anything is sent to the computer.
  if (!oauthId(deviceId) || !oauthWispId(instanceId) || expectedInstalledApproval.length > 4_096) throw unavailable()
  let isClosed = false
  let current: Slot | null = null
  let openedAt = 0
  let requests = 0
  // Holds retired sessions with open requests besides the current one, so that close can reach
  // them too.
  const slots = new Set<Slot>()
  // Called again after waiting, since the client may have been closed or the screen left in the
  // meantime.
  const assertCurrent = () => {
    if (isClosed) throw unavailable()
    ports.assertCurrent()
  }

  async function openDocument(): Promise<PluginSettingsDocument> {
    assertCurrent()
    const resourceRef = { collectionId: PLUGIN_COLLECTION, kind: PLUGIN_KIND, id: instanceId }
    const request = {
      ...{ client: describeClient('', PRIMITIVES), collectionId: PLUGIN_COLLECTION, actionId: 'settings:open' },
      ...{ resourceRef, input: { expectedInstalledApproval } },
    }
    const reply = await ports.invokeTarget(REMOTE_RESOURCE_INVOKE_CHANNEL, [request])
    assertCurrent()
    return parsePluginSettingsDocument(asRecord(reply)?.result, instanceId)
  }

  // Called both when a session is retired and when a request settles; whichever comes last
  // disposes of it.
  const release = (slot: Slot) => {
    if (!slot.isRetired || slot.pending > 0) return
    slots.delete(slot)
    slot.session.dispose()
  }
  const retire = () => {
    const slot = current
    current = null
    if (!slot) return
    slot.isRetired = true
    release(slot)
  }
  // Commands that find the session worn at the same moment wait for the same opening instead of
  // each starting one.
  const connections = new SingleFlight<'session', void>()
  const connect = () =>
    connections.run('session', async () => {
      // `document` is declared further down, so connect must not run before openDocument has
      // finished.
      const action = { requestId: document.pageId, actionId: PLUGIN_SETTINGS_ACTION, expectedRevision: 0 }
      const session = await ports.openSession(action)
      try {
        assertCurrent()
      } catch (error) {
        // No slot owns this session yet, so neither release nor close would dispose of it.
        session.dispose()
        throw error
      }
      // The old session is given up only once the new one is there. Should the opening fail, the
      // old one stays current but worn, and the next command tries again.
      retire()
      current = { session, pending: 0, isRetired: false }
      slots.add(current)
      openedAt = now()
      requests = 0
    })
  // A session opened at 0 still serves at 239_999 and no longer at 240_000. The 1_000th request
  // still goes out over it; the one after that needs another.
  const isWorn = () => !current || now() - openedAt >= SESSION_LIFE_MS || requests >= SESSION_REQUESTS

  async function send(command: PluginSettingsCommand): Promise<unknown> {
    assertCurrent()
    const request = parsePluginSettingsRequest({ op: 'settings', id: document.pageId, command })
    if (!request) throw unavailable()
    // Checked again after connecting: while this command waited, renew may have retired the new
    // session or other commands may have used it up.
    while (isWorn()) {
      await connect()
      assertCurrent()
    }
    const slot = current as Slot | null
    if (!slot) throw unavailable()
    // Nothing is awaited between the last check and this count, so the session cannot be retired
    // and disposed of before the request is counted.
    requests += 1
    slot.pending += 1
    try {
      const answer = await slot.session.request(request)
      // Throws inside the try, so a change that was answered after the client had closed is marked
      // as unknown too.
      assertCurrent()
      return answer
    } catch (error) {
      const isRead = command.kind === 'fetch' && command.method === 'GET'
      // Only what may have changed something on the computer gets the mark. A failure while
      // connecting never comes here, because the command had not left yet.
      if (isRead || !['fetch', 'post', 'authorize'].includes(command.kind)) throw error
      throw Object.assign(error instanceof Error ? error : unavailable(), { settingsOutcome: 'unknown' })
    } finally {
      slot.pending -= 1
      release(slot)
    }
  }

  async function connectAccount(path: string, body?: string): Promise<unknown> {
    if (!ports.onAuthorize) throw new CodedError('PLUGIN_SETTINGS_AUTHORIZATION_UNAVAILABLE')
    assertCurrent()
    if (!document.controllerAuthorization) throw new CodedError('PLUGIN_SETTINGS_HOST_UPDATE_REQUIRED')
    const action = parsePluginOauthAction(await send({ kind: 'authorize', path, ...(body !== undefined && { body }) }))
    if (!action) throw unavailable()
    // The error is wrapped in an object so that even a rejection without a value counts as a
    // failure.
    const failure = await ports.onAuthorize(action).then(
      () => null,
      (error: unknown) => ({ error }),
    )
    assertCurrent()
    try {
      // Also after a failure: the computer knows how far it came.
      return await send({ kind: 'authorization-result', requestId: action.requestId })
    } catch (error) {
      // The failure on the phone came first and explains more than the failed question about the
      // result.
      throw failure ? failure.error : error
    }
  }

  const document = await openDocument()
  try {
    await connect()
  } catch (error) {
    // The caller gets no client, and nothing may be opened in its name later.
    isClosed = true
    throw error
  }
  return {
    document,
    assertCurrent,
    send,
    async fetch(path: string, method = 'GET', body?: string): Promise<unknown> {
      // Only fetch checks paths; whoever calls send directly has to choose the commands itself.
      if (!isPluginSettingsFetch(path, method)) throw new CodedError('PLUGIN_SETTINGS_ENDPOINT_BLOCKED')
      if (isConnectPath(path, method)) return connectAccount(path, body)
      return send({ kind: 'fetch', path, method: method as PluginSettingsMethod, ...(body !== undefined && { body }) })
    },
    /** The connection has changed, or the computer knows the session no more: the next command begins another one. */
    renew: retire,
    async close(): Promise<void> {
      if (isClosed) return
      let farewell: Promise<unknown> | undefined
      try {
        ;(ports.assertCleanupCurrent ?? ports.assertCurrent)()
        // Asked of the session directly: send would refuse when the screen has gone, and might
        // open a new session just to say goodbye.
        farewell = current?.session.request({ op: 'settings', id: document.pageId, command: { kind: 'close' } })
      } catch {
        // Another account is signed in: nothing more is said in the name of this one.
      }
      // Set before the first await, so a second close returns at once and nothing new is sent
      // while the farewell is on its way.
      isClosed = true
      await farewell?.catch(() => undefined)
      for (const { session } of slots) session.dispose()
      slots.clear()
    },
  }
}

/*
 * Reads the user's cloud companions and writes them into the cached cloud home, while the class
 * itself holds just the last error and a run counter. A refresh asks for the capabilities, then
 * the actors, caches them, and only then patches in device names and zephyn ids. Each new refresh
 * or leave outdates the run before it, which then stops at its next check instead of writing.
 */
import type { ChatAccount } from '@/chat/client/chat-account'
import { refusedStatus } from '@/chat/client/chat-checks'
import type { DeviceDirectoryResult } from '@/device-link/provider/device-link-types'
import { CodedError, errorCode } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { Generation } from '@/lib/owner-guard'
import { matches } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { cacheCloudHome, patchCachedCloudHome, readCachedCloudHome } from '@/resources/cached-chat'
import { forgetCloudConversation } from '../room/conversation-cache'

export interface CloudRosterOptions {
  account: Pick<ChatAccount, 'client' | 'current' | 'enabled' | 'userId' | 'realm'>
  readDevices(): Promise<Pick<DeviceDirectoryResult, 'devices'>>
}

const CODE = /^[A-Z][A-Z0-9_]{0,63}$/

/** Which companions the user has in the cloud and where each lives; every screen reads the copy that this keeps. */
export class CloudRoster {
  /** The code of the last reading that failed. */
  readonly error = createStore<string | null>(null)
  private readonly options: CloudRosterOptions
  private readonly runs = new Generation()

  constructor(options: CloudRosterOptions) {
    this.options = options
  }

  /** What is still on its way no longer counts. */
  leave = (): void => void this.runs.next()

  refresh = async (): Promise<void> => {
    const { account } = this.options
    if (!account.enabled) return
    const run = this.runs.next()
    // Asked again between the awaits of read, because the account can change or another run can
    // start during any of them.
    const isCurrent = () => run.isCurrent() && account.current()
    try {
      await this.read(isCurrent)
    } catch (error) {
      // A failure of an outdated run says nothing about the present one, so it neither sets the
      // error nor is logged.
      if (!isCurrent()) return
      const found = errorCode(error)
      // Codes in lower case or longer than 64 characters don't fit the pattern and become the
      // general code.
      const code = matches(CODE, found) ? found : 'CLOUD_ROSTER_FAILED'
      const status = refusedStatus(error)
      this.error.set(code)
      log('warn', 'recovery', 'companion-roster-refresh', { source: 'cloud', code, ...(status && { status }) })
    }
  }

  /** Refused when the companion no longer lives where the user saw it. */
  async setHome(
    actorId: string,
    homeDeviceId: string,
    expectedHomeDeviceId: string | null,
    beforeSending: () => void = () => {},
  ) {
    const { client } = this.options.account
    // Without it the new home would make somebody else of the companion.
    if (!(await client.hasProfileSnapshot(actorId))) throw new CodedError('PROFILE_SNAPSHOT_MISSING')
    // Runs after the snapshot check and right before the request, so a missing snapshot throws
    // without the caller being told that sending begins.
    beforeSending()
    return client.setHome(actorId, homeDeviceId, expectedHomeDeviceId)
  }

  private async read(isCurrent: () => boolean): Promise<void> {
    const { client, userId, realm } = this.options.account
    const { companionHome: supported } = await client.capabilities()
    if (!isCurrent()) return
    const actors = supported ? await client.actors() : []
    if (!isCurrent()) return
    const known = await readCachedCloudHome(userId, realm)
    if (!isCurrent()) return
    // Forgets the talks of companions that the old copy has and the answer lacks. This comes
    // before the new copy is cached, since a later refresh could no longer tell who is gone.
    // Without support the list is empty for another reason, and no talk is forgotten.
    if (supported) {
      const ids = new Set(actors.map(({ id }) => id))
      const gone = (known?.actors ?? []).filter(({ id }) => !ids.has(id))
      await Promise.all(gone.map(({ id }) => forgetCloudConversation(id)))
      if (!isCurrent()) return
    }
    const externalIds = new Set(actors.map(({ externalId }) => externalId))
    // Known ids and device names carry over until fresh ones arrive, so readers don't see them
    // vanish in between. Ids without a present companion are left out.
    const zephynIds = (known?.zephynIds ?? []).filter((id) => externalIds.has(id))
    const home = { supported, actors, zephynIds, deviceNames: known?.deviceNames ?? [] }
    await cacheCloudHome(userId, realm, home, isCurrent)
    if (!isCurrent()) return
    this.error.set(null)
    if (actors.length === 0) return
    const patch = (changes: Parameters<typeof patchCachedCloudHome>[2]) =>
      isCurrent() ? patchCachedCloudHome(userId, realm, changes, isCurrent) : undefined
    // A device list that can't be read is ignored and the old names stay. A failure of the zephyn
    // ids below does reach refresh and sets the error, although the actors are already cached.
    const names = this.options.readDevices().then(
      ({ devices }) => patch({ deviceNames: devices.map(({ deviceId, name }) => [deviceId, name]) }),
      () => undefined,
    )
    const own = client.zephynCompanionIds(actors, zephynIds, isCurrent).then((ids) => patch({ zephynIds: ids }))
    await Promise.all([names, own])
  }
}

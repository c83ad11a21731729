import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { i18n } from '@/i18n/i18n'
import { sleep } from '@/lib/clock'
import { SingleFlight } from '@/lib/single-flight'
import {
  conversationSessionId,
  normalizeRemoteCollectionItems,
  type RemoteCollectionRow,
  toRemoteCollectionRow,
} from '@/resources/remote-collection-rows'
import { listRemoteCollection } from '@/resources/remote-resource-client'
import { moveComposerDraft } from '@/sessions/composer/drafts/move-composer-draft'
import { takeMessagesAlong } from '@/sessions/outbox/delivery/take-messages-along'
import { mobileDurableOutbox } from '@/sessions/outbox/records/mobile-outbox'
import { CLOUD_ROW_REVISION } from '../roster/cloud-rows'
import type { CompanionMove } from './companion-moves'
import {
  CLOUD_SWITCH_POLL_MS,
  type CloudSwitchState,
  cloudSwitchArrival,
  cloudSwitchTick,
  type SwitchTarget,
} from './home-switch'
import { companionMoves } from './where-it-lives'

type Link = Pick<DeviceLinkOperations, 'invoke' | 'openLink'>
export type Journey = Pick<CompanionMove, 'botId' | 'from' | 'to' | 'conversationId'>

const TEAMMATES = 'teammates'
/** Mostly it is there almost at once. */
const FIRST_PAUSE_MS = 1_000
const journeys = new SingleFlight<string, RemoteCollectionRow | null>()

/**
 * Looks at the new home until it lists the companion, whether or not somebody still waits for that: what the user wrote
 * meanwhile goes there as well. Null when the companion has not shown up in time.
 */
export function awaitArrival(link: Link, { botId, from, to, conversationId }: Journey) {
  return journeys.run(JSON.stringify([botId, to.deviceId]), async () => {
    const owner = getMobileAuthOwner()
    let pauseMs = FIRST_PAUSE_MS
    let state: CloudSwitchState = { phase: 'waiting', target: to, since: Date.now() }
    while (isMobileAuthOwnerCurrent(owner)) {
      // Read first: after a pause in the background the time is over, though the companion has long been there.
      const rows = await Promise.race([teammatesOn(link, to), sleep(CLOUD_SWITCH_POLL_MS)]).catch(() => undefined)
      const tick = cloudSwitchTick(state, rows ?? [], botId, Date.now(), isListed)
      if (tick.arrived) {
        const sessionId = conversationSessionId(tick.arrived)
        if (sessionId && conversationId) {
          const before = { deviceId: from.deviceId, sessionId: conversationId }
          const now = { deviceId: to.deviceId, sessionId }
          await takeMessagesAlong(mobileDurableOutbox, before, now).catch(() => undefined)
          if (sessionId !== conversationId) await moveComposerDraft(conversationId, sessionId).catch(() => undefined)
        }
        await companionMoves().hasArrived({ botId, to })
        return tick.arrived
      }
      if (tick.state.phase !== 'waiting') return null
      state = tick.state
      await sleep(pauseMs)
      pauseMs = CLOUD_SWITCH_POLL_MS
    }
    return null
  })
}

/** The companion as this computer lists it now; null when it doesn't, or can't be asked. */
export const findCompanionOn = (link: Link, place: SwitchTarget, botId: string): Promise<RemoteCollectionRow | null> =>
  teammatesOn(link, place).then(
    (rows) => cloudSwitchArrival(rows, place.deviceId, botId, isListed),
    () => null,
  )

/** The roster promises a companion before its new home has it. */
const isListed = ({ item }: RemoteCollectionRow) => item.revision !== CLOUD_ROW_REVISION

async function teammatesOn({ invoke, openLink }: Link, { deviceId, name }: SwitchTarget) {
  const host = { deviceId, deviceName: name }
  await openLink(deviceId)
  const reply = await listRemoteCollection(invoke, host, TEAMMATES, i18n.language)
  return normalizeRemoteCollectionItems(reply, TEAMMATES).map((item) => toRemoteCollectionRow(host, item))
}

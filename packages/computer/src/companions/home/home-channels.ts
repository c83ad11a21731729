/*
 * Serves the channels for companions of the cloud that work on this computer: what level it has,
 * which computers a companion could go to, and the hand-over itself. Without a cloud it serves
 * none of them. The hand-over changes just the home that the cloud has on record; conversation and
 * profile follow through `followCompanionHomes`.
 */
import { sleep } from 'tamber-shared/clock'
import {
  COMPANION_CLOUD_CAPS_CHANNEL,
  COMPANION_CLOUD_HAND_OVER_CHANNEL,
  COMPANION_CLOUD_TARGETS_CHANNEL,
  COMPANION_CLOUD_VERSION,
  isCompanionCloudCaps,
} from 'tamber-shared/companion-cloud'
import { asRecord } from 'tamber-shared/read-record'
import { text } from '../../channels/arguments.ts'
import { type ChannelGroup, serve } from '../../channels/channel.ts'
import type { HostStore } from '../../data/store.ts'
import { findTeammate } from '../../data/teammates.ts'

const LEVEL = 'companion cloud level'
const LOOK_EVERY_MS = 500

/** What this computer can do for companions of the cloud. */
export const companionCloudLevel = (store: HostStore): number => store.value(LEVEL, COMPANION_CLOUD_VERSION)
/** As if another version of the program ran here. */
export const setCompanionCloudLevel = (store: HostStore, level: number): void => store.setValue(LEVEL, level)

/** Companions that live in the cloud and work here: where else they could, and their way there. */
export const companionHomeChannels: ChannelGroup = ({ store, options, agents }) => {
  const { companionCloud: cloud, deviceId, clock, neighbours = () => [] } = options
  if (!cloud) return []
  const refused = (code: string, more: object = {}) => ({ ok: false, code, ...more })

  // Returns at once if nothing runs; otherwise it looks again every 500 ms for as long as the
  // session is running.
  async function untilIdle(sessionId: string): Promise<void> {
    while (agents.isRunning(sessionId)) await sleep(LOOK_EVERY_MS, clock)
  }

  return [
    serve(COMPANION_CLOUD_CAPS_CHANNEL, () => ({ companionCloud: companionCloudLevel(store) })),
    serve(COMPANION_CLOUD_TARGETS_CHANNEL, () =>
      neighbours()
        .filter(
          ({ isRunning, companionLevel }) => !isRunning || isCompanionCloudCaps({ companionCloud: companionLevel }),
        )
        .map(({ deviceId: id, name, isRunning, companionLevel = 0 }) => ({
          ...{ deviceId: id, name, online: isRunning },
          ...(isRunning && companionLevel < companionCloudLevel(store) && { outdated: true }),
        })),
    ),
    serve(COMPANION_CLOUD_HAND_OVER_CHANNEL, async ([bot, target, choice]) => {
      const botId = text(bot, 'The companion')
      const targetId = text(target, 'The computer')
      // Asks the cloud anew at each call, as the home can change at any time; null stands for an
      // unknown companion as well as for one without a home.
      const homeNow = () => cloud.companions().find((one) => one.botId === botId)?.homeDeviceId ?? null
      const mate = findTeammate(store, botId)
      if (!mate || homeNow() !== deviceId) return refused('HOME_CONFLICT', { homeDeviceId: homeNow() })
      if (!neighbours().some((other) => other.deviceId === targetId && other.isRunning)) return refused('FAILED')
      // Work in progress is not cut off unasked: without a choice of `stop` or `wait` the answer
      // is `BUSY`, and nothing has changed by then.
      if (agents.isRunning(mate.sessionId)) {
        const whenBusy = asRecord(choice)?.whenBusy
        if (whenBusy === 'stop') await agents.stop(mate.sessionId)
        else if (whenBusy === 'wait') await untilIdle(mate.sessionId)
        else return refused('BUSY')
      }
      // The companion may have moved during the wait above. `move` takes effect only from this
      // computer, so in that case the cloud answers with the other home, which goes back as a
      // conflict.
      const home = cloud.move(botId, deviceId, targetId)
      return home === targetId ? { ok: true } : refused('HOME_CONFLICT', { homeDeviceId: home })
    }),
  ]
}

/*
 * Finds the sessions behind runs of the user's own bots by asking the computers where those bots
 * live for their view of the group. The runs that still lack a session decide which computers are
 * asked, and the answers of one round are gathered in one map that replaces the one before. A
 * round begins when the effect starts, when a computer reports a change of the group, and when the
 * connection or the presence changes. Each map is stored with the scope it was read for, and only
 * a map of the current scope is handed out.
 */
import { useEffect, useState } from 'react'
import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { useAuth } from '@/auth/auth-context'
import {
  useDeviceConnection,
  useDeviceLinkState,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { useTranslation } from '@/i18n/use-translation'
import { parseJson } from '@/lib/read-record'
import { getRemoteResource } from '@/resources/read-remote-resource'
import { BOT_GROUP_REMOTE_COLLECTION_ID } from '../bot-group-collection'
import {
  BOT_GROUP_CLIENT_PRIMITIVES,
  botGroupChatDataFromResource,
  botGroupResourceRef,
} from '../records/read-chat-data'

/** Where the session of a run is that the group itself doesn't name. */
export interface RemoteTarget {
  deviceId: string
  sessionId: string
  botId: string
}
interface RemoteRun {
  executionId: string
  deviceId: string
}

/** The user's own bots that work on their computers; only those know the sessions. */
function remoteRuns({ round, members }: BotGroupChatData): RemoteRun[] {
  return round.speakers.flatMap(({ botId, executionId, sessionId }) => {
    const member = members.find((one) => one.botId === botId)
    const deviceId = member?.isOwned === true ? member.homeDeviceId : null
    // A run is looked for only if it has an id, the group doesn't name its session, and the bot is
    // the user's own with a home computer.
    return executionId && !sessionId && deviceId ? [{ executionId, deviceId }] : []
  })
}

/** By the id of the run. A computer that can't be asked now leaves its runs out. */
export function useRemoteTargets(group: BotGroupChatData, hostId: string, isWatched: boolean) {
  const { accountGeneration } = useAuth()
  const link = useLatestDeviceLink()
  const { language } = useTranslation()
  const { connectionEpoch } = useDeviceConnection()
  const presenceVersion = useDeviceLinkState((state) => state.presenceVersion)
  // Kept as text so that the effect compares it by value: a new group object with the same runs
  // gives the same string and starts no new read.
  const runsText = JSON.stringify(remoteRuns(group))
  const scope = JSON.stringify([accountGeneration, group.id, hostId, runsText])
  const [found, setFound] = useState<{ scope: string; targets: ReadonlyMap<string, RemoteTarget> }>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection or a computer that came may know more
  useEffect(() => {
    const runs = parseJson(runsText) as RemoteRun[]
    if (!isWatched || runs.length === 0) return
    const { subscribe, unsubscribe, onRemoteResourceChanged } = link()
    // Two bots on the same computer need only one request and one subscription.
    const devices = [...new Set(runs.map(({ deviceId }) => deviceId))]
    let isOver = false
    let isReading = false
    let isWantedAgain = false

    async function readFrom(deviceId: string, targets: Map<string, RemoteTarget>): Promise<void> {
      const { getPresenceAvailability, openLink, invoke } = link()
      // Only a plain false skips the computer; if its presence isn't known, the link is tried all
      // the same.
      if (getPresenceAvailability(deviceId) === false) return
      await openLink(deviceId)
      const host = { deviceId, deviceName: '' }
      const ref = botGroupResourceRef(group.id)
      const there = botGroupChatDataFromResource(
        await getRemoteResource(invoke, host, ref, language, BOT_GROUP_CLIENT_PRIMITIVES),
      )
      // Covers an answer that can't be read as group data as well as one about another group.
      if (there?.id !== group.id) return
      for (const run of runs.filter((one) => one.deviceId === deviceId)) {
        const speaker = there.round.speakers.find(({ executionId }) => executionId === run.executionId)
        if (speaker?.sessionId)
          targets.set(run.executionId, { deviceId, sessionId: speaker.sessionId, botId: speaker.botId })
      }
    }
    async function read(): Promise<void> {
      // Reads don't overlap. A call during a read only leaves a note, and one more read follows
      // when the current one ends: three changes during a read lead to one further read, not
      // three.
      isWantedAgain = isReading
      if (isReading) return
      isReading = true
      const targets = new Map<string, RemoteTarget>()
      // Each computer's failure is caught on its own, so one that can't be reached doesn't cost
      // the others their targets. The map is set once all of them have answered or failed.
      await Promise.all(devices.map((deviceId) => readFrom(deviceId, targets).catch(() => undefined)))
      isReading = false
      if (isOver) return
      setFound({ scope, targets })
      if (isWantedAgain) void read()
    }

    const stopListening = onRemoteResourceChanged((deviceId, { collectionId, resourceRefs }) => {
      const isOurs = devices.includes(deviceId) && collectionId === BOT_GROUP_REMOTE_COLLECTION_ID
      // A change that names no resources may concern this group too, so it also leads to a read.
      if (isOurs && (!resourceRefs || resourceRefs.some(({ id }) => id === group.id))) void read()
    })
    const topics = devices.map((deviceId) =>
      startFocusedTopicSubscription({
        ...{ deviceId, owner: `group-work:${group.id}`, subscribe, topic: SESSIONS_TOPIC, unsubscribe },
      }),
    )
    void read()
    return () => {
      isOver = true
      stopListening()
      for (const stop of topics) stop()
    }
  }, [runsText, scope, isWatched, language, link, connectionEpoch, presenceVersion])
  // Targets of an earlier scope are held back until a read for the new one is done. So undefined
  // says that no read for this scope has finished, while an empty map says that one has and found
  // nothing.
  return found?.scope === scope ? found.targets : undefined
}

/*
 * Lists the messaging connections of a companion and, under the open one, the chats whose tasks
 * can be opened. Three remote queries form a chain: which operations the computer knows, which
 * connections there are, and which chats the open connection has; the later ones are enabled by
 * the answers before them. One note at the top speaks for the first two queries, while Lanes
 * reports on the third by itself.
 */
import { useState } from 'react'
import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import { REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import { BOT_GROUP_TEAMMATES_COLLECTION_ID } from '@/chat/bot-group-collection'
import { type CompanionQuery, useRemoteCompanionQuery } from '@/chat/teammates/use-remote-companion-query'
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { canListChannels, channelAnswer, connectionsOf, LIST_CONNECTIONS, LIST_LANES, lanesOf } from './channel-lists'

interface ChannelTasksProps {
  deviceId: string
  deviceName: string
  botId: string
  online: boolean
  /** The chats of the first service are listed without being asked for. */
  showsChats?: boolean
  onOpenTask(sessionId: string): void
}

/**
 * Builds the request for all three operations. An empty botId, as in the caps question, leaves out
 * resourceRef, so that request names the collection but no bot; args is dropped likewise when
 * there are none.
 */
function requestFor(op: string, botId: string, args?: object) {
  const collectionId = BOT_GROUP_TEAMMATES_COLLECTION_ID
  return {
    client: { protocolVersion: 1, primitives: [] },
    ...{ collectionId, actionId: 'management:settings' },
    ...(botId && { resourceRef: { collectionId, kind: 'bot', id: botId } }),
    input: { v: 1, op, ...(args && { args }) },
  }
}

const useManagement = (deviceId: string, request: object, enabled: boolean) =>
  useRemoteCompanionQuery(deviceId, REMOTE_RESOURCE_INVOKE_CHANNEL, [request], { enabled })

/** The computer's program is older than what it was asked for. */
const isHostTooOld = (failure: unknown): boolean =>
  isChannelRefused(failure) || remoteErrorCode(failure) === 'UNSUPPORTED_CAPABILITY'

/** The computer has answered, but not with what was asked for. */
const hasFailed = ({ value, error }: CompanionQuery<unknown>) =>
  error || (value !== undefined && channelAnswer(value) === null)

/** Through which messaging services a companion is reached, and the tasks that came of it. */
export function CompanionChannelTasks({
  deviceId,
  deviceName,
  botId,
  online,
  showsChats,
  onOpenTask,
}: ChannelTasksProps) {
  const { t } = useTranslation()
  // Null means that the user hasn't chosen yet, an empty string that the open group was closed by
  // hand. If closing went back to null, showsChats would open the first group again at once.
  const [chosenId, setOpenId] = useState<string | null>(null)
  const caps = useManagement(deviceId, requestFor('caps', ''), online)
  const answered = channelAnswer(caps.value)
  const isSupported = canListChannels(answered)
  const list = useManagement(deviceId, requestFor(LIST_CONNECTIONS, botId), online && isSupported)
  const connections = connectionsOf(channelAnswer(list.value), botId)
  // With connections a and b and no choice made, showsChats gives a; without showsChats nothing is
  // open. A choice by hand outranks both.
  const openId = chosenId ?? ((showsChats && connections[0]?.id) || '')
  const openLanes = requestFor(LIST_LANES, botId, { id: openId })
  // A hook has to run on every render, so the query is set up even when no connection is open, and
  // the flag keeps it disabled.
  const lanes = useManagement(deviceId, openLanes, online && isSupported && openId !== '')
  // There are two signs of an old program: the caps question is refused, or its answer lacks one
  // of the two operations. While the answer is still awaited answered is null, and without that
  // check the upgrade note would show during loading.
  const isTooOld = isHostTooOld(caps.cause) || (answered !== null && !isSupported)
  // A failure of lanes isn't counted here, because Lanes shows it beside the chats with its own
  // retry.
  const isFailed = hasFailed(caps) || hasFailed(list)
  const retry = () => {
    for (const query of [caps, list, lanes]) query.refresh()
  }
  // The first case that holds wins. An old program comes before a plain failure, since a refused
  // caps question can be both. The empty note comes last, because connections is also empty while
  // the list is loading.
  const note = !online
    ? t('devices.resources.hostOffline')
    : isTooOld
      ? t('devices.companionProfile.hostUpgrade', { deviceName })
      : isFailed
        ? t('devices.companionProfile.readFailed')
        : channelAnswer(list.value) === null
          ? t('devices.resources.loading')
          : connections.length === 0
            ? t('devices.companionProfile.channelsEmpty')
            : ''
  return (
    <>
      {note ? <ContextSheetNote text={note} /> : null}
      {online && !isTooOld && isFailed ? (
        <ContextSheetGroup>
          <ContextSheetRow label={t('devices.resources.retry')} onPress={retry} />
        </ContextSheetGroup>
      ) : null}
      {connections.map(({ id, service, channel, username }) => {
        // For lark the service picks the translated name, otherwise the channel does; a name
        // without a translation falls back to the channel as the computer sent it.
        const platform = service === 'lark' ? 'lark' : channel
        const name = t(`devices.companionProfile.channelPlatforms.${platform}`, { defaultValue: channel })
        return (
          <ContextSheetGroup key={id}>
            <ContextSheetRow
              label={[name, username].filter(Boolean).join(' · ')}
              trailing="chevron"
              onPress={() => setOpenId(openId === id ? '' : id)}
              testID={`companion.channel.${id}`}
            />
            {openId === id ? <Lanes lanes={lanes} onOpenTask={onOpenTask} /> : null}
          </ContextSheetGroup>
        )
      })}
    </>
  )
}

function Lanes({ lanes, onOpenTask }: { lanes: CompanionQuery<unknown> } & Pick<ChannelTasksProps, 'onOpenTask'>) {
  const { t } = useTranslation()
  // Has to come before the test for a missing answer: a refusal also makes channelAnswer null and
  // would otherwise show as loading.
  if (hasFailed(lanes))
    return (
      <>
        <ContextSheetNote text={t('devices.companionProfile.readFailed')} />
        <ContextSheetRow label={t('devices.resources.retry')} onPress={lanes.refresh} />
      </>
    )
  const answer = channelAnswer(lanes.value)
  if (!answer) return <ContextSheetNote text={t('devices.resources.loading')} />
  const known = lanesOf(answer)
  if (known.length === 0) return <ContextSheetNote text={t('devices.companionProfile.channelTasksEmpty')} />
  // lanesOf turns a missing name or chat id into an empty string, hence || and not ??. A chat
  // without a name shows its id, and one without either gets the general label.
  return known.map(({ sessionId, name, chatId }) => (
    <ContextSheetRow
      key={sessionId}
      label={name || chatId || t('devices.companions.openTask')}
      onPress={() => onOpenTask(sessionId)}
      testID="companion.channelTask"
    />
  ))
}

/*
 * Draws the row of one bot at work: its face, its name and status, the notes of its turn in a
 * fold, and the panel in which its questions are answered. Most of it depends on the id of the
 * watched session, which is empty while the run is queued or when the row may not reveal what the
 * bot waits for. With an id, a hook subscribes to the session and puts its pending questions into
 * remoteSessionStore. The row reads them from there, so hook and row meet only in the store.
 */
import { type ReactNode, useCallback, useState } from 'react'
import { View } from 'react-native'
import type { BotGroupSpeaker } from 'tamber-shared/bot-groups/chat-data'
import { BOT_GROUP_CLIENT_ID } from 'tamber-shared/remote-resources'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readText } from '@/lib/read-record'
import { TeammateProcess, useTeammateElapsedTitle } from '@/sessions/conversation-view/process/teammate-process'
import { InteractionPanel } from '@/sessions/requests/interaction-panel'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useRemoteHomeStatusVersion, useSessionPendingInteractions } from '@/sessions/store/use-session-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { Text } from '@/ui/text/text'
import { BOT_GROUP_INLINE_AVATAR_SIZE, BOT_GROUP_MESSAGE_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import type { BotGroupIdentity } from '../faces/group-identities'
import { BotGroupLiveNotes } from './live-notes'

export interface SpeakerRowProps extends Pick<BotGroupSpeaker, 'activity' | 'executionStatus' | 'executionId'> {
  /** The computer of the bot's session. */
  deviceId: string
  identity: BotGroupIdentity
  sessionId: string | null
  /**
   * When false, the session is neither subscribed to nor asked for its questions, but what the
   * store already holds can still be shown.
   */
  online: boolean
  stopping: boolean
  groupId: string
  startedAt?: number
  /** The step of a plan that it works on; positions count from 1. */
  workStep?: { position: number; total: number; task: string }
  /** The user's own bot: what it asks is shown and can be answered here. */
  revealWaiting?: boolean
  footer?: ReactNode
  onError(text: string | null): void
}

/**
 * Has to match the whole detail, in upper or lower case: "Silent" is hidden, while "silent mode is
 * on" is shown.
 */
const NOTHING_SAID = /^(?:no_reply|silent)$/i

/** One bot at work: what it does, for how long, and what it waits for. */
export function BotGroupSpeakerRow(props: SpeakerRowProps) {
  const { deviceId, identity, online, executionStatus, groupId, executionId, workStep, revealWaiting = true } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const isQueued = executionStatus === 'queued'
  // An empty id switches off all that follows the session: the subscription, the live activity,
  // the notes and the panel.
  const watchedId = revealWaiting && !isQueued ? (props.sessionId ?? '') : ''
  useWatchedSession(deviceId, watchedId, online)
  const interactions = useSessionPendingInteractions(watchedId)
  // The live activity below is a plain read of the store and no subscription, so the row relies on
  // this hook to be drawn again when that changes.
  useRemoteHomeStatusVersion()
  const live = asRecord(watchedId ? remoteSessionStore.getSessionLiveActivity(watchedId, deviceId) : null)
  const [chosenId, setChosenId] = useState<string | null>(null)

  const isStopping = props.stopping || executionStatus === 'stopping'
  // Any one of the three signs is enough, so the row can show the wait before the questions
  // themselves have arrived. A stop goes before them all: a bot that is being stopped is no longer
  // shown as waiting.
  const isWaiting =
    !isStopping && (interactions.length > 0 || live?.phase === 'needs-interaction' || executionStatus === 'needs_input')
  // Zero, a negative number, NaN and a missing time all fail the comparison and leave the start
  // undefined. A queued run has no start either, even if a time was passed in.
  const startedAt = isQueued || !((props.startedAt ?? 0) > 0) ? undefined : props.startedAt
  const elapsed = useTeammateElapsedTitle(true, startedAt)
  // Stopping goes before queued, and queued before planning. In all other cases the status is null
  // and the elapsed time takes its place in the title.
  const status = isStopping
    ? t('groupChat.speaking.stopping')
    : isQueued
      ? t('groupChat.speaking.queued')
      : props.activity === 'planning'
        ? t('groupChat.speaking.planning')
        : null
  const waitingText = (name: string) =>
    t(revealWaiting ? 'groupChat.waitingConfirm' : 'groupChat.waitingForOwner', { name })
  // The name stands beside the title already, so the text is made with an empty one, and trim
  // removes the space this may leave at either end.
  const title = isWaiting ? waitingText('').trim() : (status ?? elapsed)
  // The spoken label does carry the name when the bot waits, and it uses a fixed text where the
  // title shows the elapsed time.
  const spoken = isWaiting ? waitingText(identity.name) : (status ?? t('chat.teammateProcess.processing'))
  // Shown only where the live notes can't be, that is without a watched session, a group or an
  // execution id.
  const detail = readText(live?.compactDetail)?.trim() ?? ''
  return (
    <View accessibilityLabel={`${identity.name}, ${spoken}`} style={styles.row} testID="botGroup.speaking">
      <BotGroupAvatar identity={identity} size={BOT_GROUP_MESSAGE_AVATAR_SIZE} deviceId={deviceId} online={online} />
      <View style={styles.body}>
        <TeammateProcess
          id={`group-process:${executionId ?? watchedId}`}
          running
          title={`${identity.name} · ${title}`}
          titleContent={
            <Text numberOfLines={1} style={styles.name}>
              {identity.name}
            </Text>
          }
          titleAccessory={
            <Text
              numberOfLines={1}
              style={[styles.title, isWaiting && styles.waiting]}
              testID="botGroup.speaking.status"
            >
              {title}
            </Text>
          }
        >
          {workStep ? (
            <Text style={styles.note}>
              {`${t('groupChat.progress.step', { step: workStep.position, total: workStep.total })} · ${workStep.task}`}
            </Text>
          ) : null}
          {watchedId && groupId && executionId ? (
            <BotGroupLiveNotes
              key={[deviceId, watchedId, executionId].join('\n')}
              {...{ deviceId, executionId }}
              sessionId={watchedId}
              clientId={BOT_GROUP_CLIENT_ID.memberTurn(groupId, executionId, identity.botId)}
              since={startedAt}
              running={!isWaiting && !isStopping}
            />
          ) : detail && !NOTHING_SAID.test(detail) ? (
            <Text style={styles.note}>{detail}</Text>
          ) : null}
        </TeammateProcess>
        {revealWaiting && interactions.length > 0 ? (
          <InteractionPanel
            embedded
            companion
            companionIdentity={{
              name: identity.name,
              avatar: <BotGroupAvatar identity={identity} size={BOT_GROUP_INLINE_AVATAR_SIZE} deviceId={deviceId} />,
            }}
            {...{ deviceId, interactions, chosenId }}
            sessionId={watchedId}
            onChoose={setChosenId}
            onError={props.onError}
          />
        ) : null}
        {props.footer}
      </View>
    </View>
  )
}

/** Follows the bot's own session while its row is before the user. */
function useWatchedSession(deviceId: string, sessionId: string, online: boolean): void {
  const { subscribe, unsubscribe, invoke } = useDeviceLinkOperations()
  useFocusEffect(
    useCallback(() => {
      // Without a session, a computer or a connection there is nothing to follow. All three are
      // dependencies of the callback, so the effect runs again once they are there.
      if (!sessionId || !deviceId || !online) return undefined
      let isOver = false
      const stop = startFocusedTopicSubscription({
        ...{ deviceId, owner: `bot-group-speaker:${sessionId}`, subscribe, topic: `session:${sessionId}`, unsubscribe },
      })
      // Asks for what is pending now; a question from before the subscription might otherwise not
      // show up here.
      invoke(deviceId, 'tamber:get-pending-interactions', [sessionId]).then(
        (found) => {
          // An answer that comes after the row lost focus, or that isn't a list, leaves the store
          // as it was. A failed request does the same, and the row can then still learn of a wait
          // from the live phase or the execution status.
          if (!isOver && Array.isArray(found)) remoteSessionStore.setPendingInteractions(sessionId, found, { deviceId })
        },
        () => undefined,
      )
      return () => {
        isOver = true
        stop()
      }
    }, [deviceId, sessionId, online, subscribe, unsubscribe, invoke]),
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', gap: spacing.md },
    body: { flex: 1, minWidth: 0 },
    name: { ...textStyles.bodySmall, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    title: { ...textStyles.bodySmall, flex: 1, color: colors.textSecondary },
    waiting: { color: colors.statusAwaiting },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const

/*
 * Shows what two companions of one computer wrote to each other, from the side of the one whose id
 * is in the route. The letters are queried from the computer and asked for again when a pushed
 * change names this device and thread. Names and avatars come separately, from the teammates the
 * phone remembers, and the other companion is known only through the newest letter. Letters win
 * over every other state; without them the screen goes from a placeholder to a notice.
 */
import { useIsFocused } from 'expo-router'
import { useCallback, useEffect, useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { HOST } from 'tamber-shared/channels'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useRemoteCompanionQuery } from '@/chat/teammates/use-remote-companion-query'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { subscribeRemoteBotMessagesChanged } from '@/device-link/provider/push-listeners'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { resolveRemoteText } from '@/resources/remote-text'
import { useRememberedTeammate } from '@/resources/use-remembered-teammate'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { useRouteText } from '@/ui/navigation/use-route-text'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { useSustained } from '../cloud/unreachable/use-sustained'
import { DrawnTimeline } from '../timeline/drawn-timeline'
import { type CompanionLetter, readLetters } from './read-letters'

/**
 * Serves both as the limit of the query and as the count at which the notice about older letters
 * appears.
 */
const SHOWN = 200
/** So long an answer may take before its absence is told. */
const PATIENCE_MS = 8_000
const AVATAR = 28

/** What two companions of one computer wrote to each other, from the side of one of them. */
export function CompanionDirectMessages() {
  const textOf = useRouteText()
  const [threadId, deviceId, botId] = [textOf('threadId'), textOf('deviceId'), textOf('botId')]
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const back = useGuardedBack()
  const read = useLetters(threadId, deviceId, botId)
  const { letters } = read
  const own = useCompanion(deviceId, botId)
  // The letters run from oldest to newest, so the last one is the latest; it is undefined while
  // there are none.
  const [latest] = letters.slice(-1)
  // The route doesn't name the peer. Until a letter has arrived the id is empty, and the header
  // shows only the name of the own companion.
  const peer = useCompanion(deviceId, latest?.peerBotId ?? '')
  // The remembered name wins over the one in the letter; an empty result is dropped from the
  // header together with its separator.
  const peerName = peer.name || latest?.peerName || ''
  // The notice about the limit belongs to the oldest letter and needs a full answer: with 200
  // letters letters[0] carries it, with 199 none does.
  const draw = useCallback(
    (letter: CompanionLetter) => (
      <Letter
        letter={letter}
        from={letter.isOwn ? own : { ...peer, name: peerName }}
        deviceId={deviceId}
        isFirst={letters.length === SHOWN && letter === letters[0]}
      />
    ),
    [own, peer, peerName, deviceId, letters],
  )
  // After eight seconds of waiting the placeholder gives way to the same text as a failure. The
  // query isn't ended by this, and letters that come later still replace the notice.
  const isLate = useSustained(read.isWaiting, PATIENCE_MS)
  return (
    <View
      style={[styles.screen, { paddingTop: insets.top, paddingBottom: insets.bottom }]}
      testID="companionDirect.screen"
    >
      <SimpleStackHeader onBack={back} title={[own.name, peerName].filter(Boolean).join(' · ')} />
      <Text style={styles.note}>{t('devices.companions.direct.note')}</Text>
      {letters.length > 0 ? (
        <DrawnTimeline scope={`direct:${deviceId}:${threadId}:${botId}`} entries={letters} draw={draw} />
      ) : (
        <View style={styles.centre}>
          {read.isWaiting && !isLate ? (
            <RemoteListSyncingPlaceholder />
          ) : (
            <MainWindowEmptyState
              centered
              title={t(`devices.companions.direct.${read.isWaiting || read.hasFailed ? 'unavailable' : 'empty'}`)}
            />
          )}
        </View>
      )}
    </View>
  )
}

/** Read again whenever the computer tells that one of the two has written. */
function useLetters(threadId: string, deviceId: string, botId: string) {
  const isFocused = useIsFocused()
  const { subscribe, unsubscribe } = useDeviceLinkOperations()
  const question = [{ threadId, botId, limit: SHOWN }]
  const read = useRemoteCompanionQuery<unknown>(deviceId, HOST.listBotDirectMessages.channel, question, {
    enabled: threadId !== '' && botId !== '',
    active: isFocused,
  })
  const { refresh, value, error } = read
  useEffect(() => {
    // Both subscriptions last only while the screen has focus; losing it runs the cleanup, and
    // coming back starts them again.
    if (!isFocused || !deviceId) return
    const owner = `companion-direct:${threadId}`
    // The topic subscription is made with the computer, while the listener below picks the
    // matching changes out of what is pushed. Both are needed for a refresh.
    const stopTopic = startFocusedTopicSubscription({ deviceId, owner, subscribe, topic: SESSIONS_TOPIC, unsubscribe })
    const stopListening = subscribeRemoteBotMessagesChanged((changedId, _, data) => {
      // Changes for another device or another thread are passed over, so they cause no new query.
      if (changedId === deviceId && asRecord(data)?.threadId === threadId) refresh()
    })
    return () => {
      stopListening()
      stopTopic()
    }
  }, [isFocused, deviceId, threadId, subscribe, unsubscribe, refresh])
  // Parsed once for each answer. The array keeps its identity between renders, and the draw
  // callback, which depends on it, isn't rebuilt without need.
  const letters = useMemo(() => readLetters(value), [value])
  // An error ends the waiting even when no value ever came, so the screen can tell of it at once
  // instead of after the eight seconds.
  return { letters, isWaiting: value === undefined && !error, hasFailed: error }
}

interface Companion {
  name: string
  avatar?: Parameters<typeof RemoteCompanionAvatar>[0]['avatar']
}

/** As the phone last saw it among the teammates. */
function useCompanion(deviceId: string, botId: string): Companion {
  const { language } = useTranslation()
  const item = useRememberedTeammate(deviceId, botId)
  // The object stays the same until the teammate or the language changes; a new one on each render
  // would rebuild the draw callback each time.
  return useMemo(
    () => ({ name: resolveRemoteText(item?.display.title, language), avatar: item?.display.avatar }),
    [item, language],
  )
}

interface LetterProps {
  letter: CompanionLetter
  from: Companion
  deviceId: string
  /** Older ones are not shown. */
  isFirst: boolean
}

function Letter({ letter, from, deviceId, isFirst }: LetterProps) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { isOwn, text, at } = letter
  // A letter without a time gets an empty string, which the filter in the meta line removes,
  // leaving the name with no separator behind it. The check is for null, so a moment of 0 is still
  // formatted.
  const time = at === null ? '' : formatPresentationTime(new Date(at), language)
  return (
    <>
      {isFirst ? (
        <View style={styles.limit}>
          <View style={styles.line} />
          <Text style={styles.limitText}>{t('devices.companions.direct.limit', { count: SHOWN })}</Text>
          <View style={styles.line} />
        </View>
      ) : null}
      <View style={[styles.row, isOwn && styles.ownRow]} testID={`companionDirect.${isOwn ? 'own' : 'peer'}`}>
        <RemoteCompanionAvatar framed {...from} deviceId={deviceId} size={AVATAR} />
        <View style={[styles.column, isOwn && { alignItems: 'flex-end' }]}>
          <View style={[styles.bubble, isOwn && styles.ownBubble]}>
            <Text selectable style={styles.text}>
              {text}
            </Text>
          </View>
          <Text style={styles.meta}>{[from.name, time].filter(Boolean).join(' · ')}</Text>
        </View>
      </View>
    </>
  )
}

/**
 * The own variants are laid over the base styles in Letter, so they name only what differs: ownRow
 * turns the row round, which puts the avatar on the right in a left-to-right layout, and ownBubble
 * changes border and background. The closing `as const` keeps values such as 'row' as literals,
 * which the style types require.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    note: { ...textStyles.footnote, textAlign: 'center', color: colors.textSecondary, padding: spacing.sm },
    centre: { flex: 1, justifyContent: 'center', alignItems: 'center' },
    row: { flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm },
    ownRow: { flexDirection: 'row-reverse' },
    column: { maxWidth: '74%', gap: spacing.xs, alignItems: 'flex-start' },
    bubble: {
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceChip,
    },
    ownBubble: { borderColor: colors.borderStrong, backgroundColor: colors.surfaceElevated },
    text: { ...textStyles.bodyLarge, color: colors.textPrimary },
    meta: { ...textStyles.caption, color: colors.textTertiary },
    limit: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.md },
    line: { flex: 1, height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
    limitText: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const

/*
 * Shows a session's pending requests as a floating card, or as a single line when the active one
 * is folded. The session store supplies the requests, the collapse store says which are folded,
 * and local state holds the user's choice and the last error. From these each render works out the
 * active request and then picks one of the two forms. Folding from the panel and unfolding from
 * the line go through the same toggle.
 */
import { ChevronUp, CircleHelp } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { StyleSheet, useWindowDimensions } from 'react-native'
import Animated, { FadeIn } from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, motionDuration, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { useMobileKeyboardState } from '@/ui/keyboard/keyboard-state'
import { useMotionDuration } from '@/ui/motion/motion'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { Text } from '@/ui/text/text'
import { selectActivePendingInteraction } from '../conversation/requests/interaction-handling'
import { interactionDisplayTitle } from '../conversation/requests/interaction-queue'
import { buildCollapsedPendingInteractionPresentation } from '../conversation/requests/pending-cards'
import { interactionKind, readRequestId } from '../conversation/requests/pending-interaction'
import { useRemoteSessionDetail, useSessionPendingInteractions } from '../store/use-session-store'
import {
  prunePendingInteractionCollapse,
  togglePendingInteractionCollapse,
  useCollapsedPendingRequestIds,
} from './collapsed-requests'
import type { CompanionIdentity } from './companion-look'
import { InteractionPanel } from './interaction-panel'
import { RequestFiles } from './request-files'

interface PendingRequestsProps {
  deviceId: string
  sessionId: string
  /** Who asks, where that is not just an agent. */
  companion?: CompanionIdentity
}

/** Of what the keyboard leaves of the window; the rest is for the conversation and the composer. */
const MAX_SHARE_OF_WINDOW = 0.62

/** The requests of a task, floating above its composer; folded to a line when the user wants to read first. */
export function PendingRequests({ deviceId, sessionId, companion }: PendingRequestsProps) {
  const styles = useThemedStyles(createStyles)
  const { height } = useWindowDimensions()
  const keyboard = useMobileKeyboardState()
  const interactions = useSessionPendingInteractions(sessionId)
  // Joins both ids, so that equal session ids on two devices keep separate folds.
  const key = `${deviceId}:${sessionId}`
  const collapsedIds = useCollapsedPendingRequestIds(key)
  // Held here and not in the panel, so a message outlasts a change of request; it goes when
  // onError is called with null.
  const [error, setError] = useState<string | null>(null)
  const fadeMs = useMotionDuration(motionDuration.base)
  // Runs after the render whenever the list changes, so that the folds can be matched against the
  // requests still pending.
  useEffect(() => prunePendingInteractionCollapse(key, interactions), [key, interactions])
  const workdir = readText(useRemoteSessionDetail(deviceId, sessionId)?.workingDir) ?? ''
  // Selected without a choice, purely to learn which request leads at the moment.
  const mostUrgent = selectActivePendingInteraction(interactions)
  // Something more urgent comes first again, also when the user has folded another one.
  const [choice, setChoice] = useState<{ id: string | null; before: string | null }>({ id: null, before: null })
  const before = mostUrgent && readRequestId(mostUrgent)
  // A choice holds only while the same request leads as when it was made. If the user picks
  // 'second' while 'first' leads and then 'urgent' takes the lead, the stored 'first' no longer
  // matches, chosenId becomes null and 'urgent' is shown. The choice is not erased: once 'first'
  // leads again, 'second' is back.
  const chosenId = choice.before === before ? choice.id : null
  const active = selectActivePendingInteraction(interactions, chosenId)
  if (!active) return null
  const activeId = readRequestId(active)
  // Only the active request's fold matters. If a folded one loses its place to another that is not
  // folded, the full panel returns.
  if (activeId && collapsedIds.includes(activeId)) {
    // A toggle is enough to unfold, because this branch is reached only while the id is in the
    // list.
    const expand = () => togglePendingInteractionCollapse(key, activeId)
    return <CollapsedRequest item={active} requestId={activeId} onExpand={expand} />
  }
  // A duration of zero leaves the entrance animation out altogether. The height limit follows the
  // keyboard: a window of 800 with a keyboard of 300 leaves 500, of which the card may take 310.
  return (
    <Animated.View
      entering={fadeMs ? FadeIn.duration(fadeMs) : undefined}
      style={[styles.card, { maxHeight: (height - keyboard.height) * MAX_SHARE_OF_WINDOW }]}
      testID="interaction.panel"
    >
      <RequestFiles {...{ deviceId, sessionId, workdir }}>
        <InteractionPanel
          deviceId={deviceId}
          sessionId={sessionId}
          interactions={interactions}
          chosenId={chosenId}
          onChoose={(id) => setChoice({ id, before })}
          onCollapse={(requestId) => togglePendingInteractionCollapse(key, requestId)}
          onError={setError}
          companion={companion !== undefined}
          companionIdentity={companion}
        />
      </RequestFiles>
      {error ? <ErrorNotice message={error} style={styles.error} /> : null}
    </Animated.View>
  )
}

/**
 * The item's type is taken from the function that builds the line, so the two cannot drift apart.
 */
interface CollapsedRequestProps {
  item: Parameters<typeof buildCollapsedPendingInteractionPresentation>[0]['item']
  requestId: string
  onExpand: () => void
}

function CollapsedRequest({ item, requestId, onExpand }: CollapsedRequestProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const queueTitle = interactionDisplayTitle(interactionKind(item))
  // The summary may be missing; the line then shows the title of the request's kind, so it is not
  // left without a description.
  const { accessibilityLabel, summaryText } = buildCollapsedPendingInteractionPresentation({
    ...{ item, requestId, queueTitle },
  })
  return (
    <Touchable
      accessibilityLabel={accessibilityLabel}
      accessibilityState={{ expanded: false }}
      onPress={onExpand}
      style={[styles.card, styles.collapsed]}
      testID="interaction.panel.expandButton"
    >
      <CircleHelp size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.statusAwaiting} />
      <Text style={styles.waiting}>{t('interaction.panel.pendingRequests')}</Text>
      <Text numberOfLines={1} style={styles.summary}>
        {summaryText ?? queueTitle}
      </Text>
      <ChevronUp size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    </Touchable>
  )
}

/**
 * Both forms share the card style. The folded line lays its own on top, which must come second in
 * the array to turn the column into a row and set the bottom padding.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      flexShrink: 1,
      overflow: 'hidden',
      marginBottom: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.xs,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
      boxShadow: `0 8px 24px ${colors.floatingShadow}`,
    },
    collapsed: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 44,
      paddingBottom: spacing.xs,
    },
    waiting: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.statusAwaiting },
    summary: { ...textStyles.footnote, flex: 1, color: colors.textSecondary },
    error: { marginBottom: spacing.lg },
  }) as const

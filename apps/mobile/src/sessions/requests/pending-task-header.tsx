/*
 * Draws the bar above a waiting request: a notice that something is pending, a button that walks
 * through the queue, and an optional button that collapses the card. It keeps no state of its own.
 * The queue comes in as `presentation`, the active entry and the one after it are worked out on
 * each render, and a press only reports the next request's id through `onSelectRequest`. The host
 * then has to pass a new presentation for the bar to move on.
 */
import { CircleHelp, Minus } from 'lucide-react-native'
import { useContext } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { PendingInteractionQueuePresentation } from '../conversation/requests/interaction-queue'
import { CompanionLookContext } from './companion-look'
import { InteractionTouchButton } from './interaction-touch-button'
import { useRequestStyles } from './request-styles'
import type { InteractionTouchLayout } from './touch-layout'

interface PendingTaskHeaderProps {
  presentation: PendingInteractionQueuePresentation
  touchLayout: InteractionTouchLayout
  /**
   * Gets the id of the request to show next. The switch button is disabled while there is no such
   * id, so the `null` in the type is a fallback.
   */
  onSelectRequest: (requestId: string | null) => void
  onCollapse?: () => void
}

/** That somebody waits, for what, and how many more there are. */
export function PendingTaskHeader({ presentation, touchLayout, onSelectRequest, onCollapse }: PendingTaskHeaderProps) {
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  const { companion } = useContext(CompanionLookContext)
  const { items, totalCount } = presentation
  // `findIndex` gives -1 when no entry is active; the lower bound turns that into the first entry,
  // so the counter starts at 1 and not at 0.
  const activeIndex = Math.max(
    0,
    items.findIndex(({ active }) => active),
  )
  // Wraps around at the end: with three items and the last one active, (2 + 1) % 3 is 0, the first
  // again. A single item has no next one. If `totalCount` is above 1 all the same, the button
  // still shows the count, but disabled and with the generic label.
  const next = items.length > 1 ? items[(activeIndex + 1) % items.length] : undefined
  // In the companion look the notice is left out, so with one request and nothing to collapse the
  // bar would be empty. The return has to stay below the hooks, which must run in the same order
  // on each render.
  if (companion && totalCount <= 1 && !onCollapse) return null
  // On a compact layout the counter needs the room, so the label of the active request gives way
  // to it.
  const isTight = touchLayout.compact && totalCount > 1
  const buttonStyle = [styles.headerButton, { minHeight: touchLayout.taskCountPillMinHeight }]
  return (
    <View
      style={[styles.header, { gap: touchLayout.taskHeaderGap, minHeight: touchLayout.taskHeaderMinHeight }]}
      testID="interaction.panelHeader"
    >
      {/* It comes by itself, while the reader may be anywhere. */}
      <View accessibilityRole="alert" accessibilityLiveRegion="polite" style={styles.headerTexts}>
        {companion ? null : (
          <>
            <CircleHelp aria-hidden size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.statusAwaiting} />
            <Text numberOfLines={1} style={styles.eyebrow}>
              {t('interaction.panel.pendingRequests')}
            </Text>
            {isTight ? null : (
              <Text numberOfLines={1} style={styles.headerTitle}>
                {items[activeIndex]?.label}
              </Text>
            )}
          </>
        )}
      </View>
      {totalCount > 1 ? (
        <InteractionTouchButton
          accessibilityLabel={
            next
              ? t('interaction.panel.queueSwitchTo', { position: next.positionLabel, label: next.label })
              : t('interaction.panel.queueSwitchGeneric')
          }
          disabled={!next?.requestId}
          onPress={() => onSelectRequest(next?.requestId ?? null)}
          style={buttonStyle}
          testID="interaction.queuePreview.next"
        >
          <Text style={styles.headerButtonText}>{`‹ ${activeIndex + 1}/${totalCount} ›`}</Text>
        </InteractionTouchButton>
      ) : null}
      {onCollapse ? (
        <InteractionTouchButton
          accessibilityLabel={t('interaction.panel.collapsePendingCard')}
          onPress={onCollapse}
          style={buttonStyle}
          testID="interaction.panel.collapseButton"
        >
          <Minus size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          <Text style={styles.headerButtonText}>{t('interaction.panel.collapse')}</Text>
        </InteractionTouchButton>
      ) : null}
    </View>
  )
}

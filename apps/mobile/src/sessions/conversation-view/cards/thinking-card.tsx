/*
 * Shows an agent's reasoning in a foldable panel whose title tells how long it took or is taking.
 * A finished item brings its duration; a running one is timed by `useElapsedSince`, which ticks
 * only while the card counts as active and yields undefined otherwise, so the title can fall
 * through to a plain wording.
 */
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { every } from '@/lib/clock'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { formatLocalizedDuration } from '../localized-duration'
import { buildMessageHierarchyLayout } from '../view-layouts'
import { FoldablePanel, Rail } from './foldable-panel'
import { ThinkingInlineText } from './inline-thinking-text'

/** Milliseconds since a moment, counted up each second while something runs. */
export function useElapsedSince(startedAtMs: number | undefined, running: boolean): number | undefined {
  const [now, setNow] = useState(Date.now)
  // `Date.parse` gives NaN for an unreadable date, and the finite check keeps that from starting
  // the clock or reaching the title.
  const isCounting = running && startedAtMs !== undefined && Number.isFinite(startedAtMs)
  useEffect(() => {
    if (!isCounting) return
    // `now` may date from the mount, long before counting began, so it is refreshed at once
    // instead of after the first second.
    setNow(Date.now())
    // What `every` returns becomes the effect's cleanup, run when counting stops or the card
    // unmounts.
    return every(1000, () => setNow(Date.now()))
  }, [isCounting])
  // A start that lies ahead of this device's clock would give a negative time: start 5000 and now
  // 4200 yields 0, not -800.
  return isCounting ? Math.max(0, now - startedAtMs) : undefined
}

interface ThinkingCardProps {
  item: Extract<MessageRenderItem, { type: 'thinking' }>
  isSessionStreaming: boolean
  screenWidth: number
}

export function ThinkingCard({ item, isSessionStreaming, screenWidth }: ThinkingCardProps) {
  const { message, redacted, durationMs } = item
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const layout = useMemo(() => buildMessageHierarchyLayout({ screenWidth, summaryCount: 0 }), [screenWidth])
  // All four must hold, so a message still marked as streaming stops counting when the session no
  // longer streams.
  const active = !redacted && durationMs === undefined && isSessionStreaming && message.isStreaming === true
  const elapsedMs = useElapsedSince(Date.parse(message.createdAt), active)
  // Redaction comes first, so a hidden block shows neither a duration nor, below, its body.
  const title = redacted
    ? t('message.renderer.thinkingHidden')
    : durationMs !== undefined
      ? t('message.renderer.thinkingDone', { duration: formatLocalizedDuration(durationMs) })
      : elapsedMs !== undefined
        ? t('message.renderer.thinkingActive', { elapsed: formatLocalizedDuration(elapsedMs) })
        : t('message.renderer.thinkingProcess')
  return (
    <FoldablePanel blockId={item.key} title={title} layout={layout} variant="plain">
      <Rail layout={layout}>
        <Text selectable style={styles.thinking}>
          {redacted ? (
            t('message.renderer.thinkingEmpty')
          ) : message.body ? (
            <ThinkingInlineText content={message.body} />
          ) : (
            t('message.renderer.thinkingNoContent')
          )}
        </Text>
      </Rail>
    </FoldablePanel>
  )
}

const createStyles = (colors: Palette) =>
  ({ thinking: { ...textStyles.footnote, fontStyle: 'italic', color: colors.textSecondary } }) as const

/*
 * Draws one pressable row below a message: overlapping avatars, the reply count, and then either
 * what is new or how long ago the last reply came. Whatever is unread takes the place of the age,
 * and the row vanishes altogether without replies. It keeps no state of its own, so the age is
 * worked out from the clock at each render and doesn't move on in between.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

/**
 * Further avatars are dropped without a sign. The number also sets the stacking: the first face
 * gets zIndex 3 and the next 2, so each lies over the one to its right.
 */
const SHOWN_AVATARS = 3
const MINUTE_MS = 60_000

interface SummaryProps {
  avatars: readonly ReactNode[]
  replyCount: number | undefined
  /** Milliseconds since the epoch. */
  lastReplyAt?: number
  /** What is new in it, instead of its age. */
  unread?: string | number
  onPress?: () => void
  testID?: string
  accessibilityHint?: string
  compact?: boolean
  align?: 'left' | 'right'
}

/** The thread that hangs on a message: who answered, how often, and when last. */
export function ChatThreadSummary(props: SummaryProps) {
  const { avatars, replyCount, lastReplyAt, unread, compact = false } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Both undefined and 0 end here. The return has to stay below the hooks, because React needs
  // them called in the same order at every render.
  if (!replyCount) return null
  // Never below 1: a reply 20 seconds old, or one stamped ahead of the phone's clock, counts as
  // one minute. A missing time gives 1 as well, but then no age is drawn.
  const minutes = Math.max(1, Math.floor((Date.now() - (lastReplyAt ?? Date.now())) / MINUTE_MS))
  // Hours are rounded down and there is no larger unit: 59 stays minutes, 60 to 119 give 1 hour,
  // three days give 72 hours.
  const age =
    minutes < 60
      ? t('groupChat.thread.lastMinutes', { count: minutes })
      : t('groupChat.thread.lastHours', { count: Math.floor(minutes / 60) })
  return (
    <Touchable
      accessibilityHint={props.accessibilityHint}
      onPress={props.onPress}
      style={[styles.row, compact && { paddingVertical: 0 }, props.align === 'right' && { alignSelf: 'flex-end' }]}
      testID={props.testID}
    >
      <View style={styles.avatars}>
        {withKeys(avatars.slice(0, SHOWN_AVATARS), () => 'face').map(({ key, item }, at) => (
          <View key={key} style={[styles.avatar, { zIndex: SHOWN_AVATARS - at }, at > 0 && { marginLeft: -8 }]}>
            {item}
          </View>
        ))}
      </View>
      <Text numberOfLines={1} style={styles.count}>
        {t('groupChat.thread.replyCount', { count: replyCount })}
      </Text>
      {unread ? (
        <>
          <View style={styles.dot} />
          <Text numberOfLines={1} style={styles.news}>
            {unread}
          </Text>
        </>
      ) : lastReplyAt === undefined ? null : (
        <Text numberOfLines={1} style={styles.age}>
          {age}
        </Text>
      )}
    </Touchable>
  )
}

/**
 * In a narrow row the age and the news give way through flexShrink, while the reply count keeps
 * its width.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      minHeight: 44,
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      maxWidth: '100%',
      gap: spacing.sm,
      paddingVertical: spacing.xs,
    },
    avatars: { flexDirection: 'row' },
    avatar: { borderWidth: 2, borderColor: colors.surface, borderRadius: radius.pill },
    count: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.groupMentionText },
    age: { ...textStyles.footnote, flexShrink: 1, color: colors.textTertiary },
    dot: { width: 6, height: 6, borderRadius: radius.pill, backgroundColor: colors.botUnread },
    news: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
  }) as const

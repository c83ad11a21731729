/*
 * Holds the shared look of bots and groups: a narrow cell for the strip and a wide row for the
 * list. Both put the same face, a picture with a status dot, into one touchable whose label
 * replaces the separate texts for a screen reader. Callers bring the finished picture, texts and
 * status; nothing here reads the roster or the connection.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { TeammateStatus } from '@/chat/teammate-status'
import { TEAMMATE_AVATAR } from '@/chat/teammate-status'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { TeammateStatusDot } from './teammate-status-dot'

/** How a teammate looks whose computer is away. */
export const OFFLINE_AVATAR_OPACITY = 0.45

interface FaceProps {
  picture: ReactNode
  /** Its computer is away. */
  isAway: boolean
  status: TeammateStatus
}

/**
 * The opacity lies on the picture's own wrapper, so the status dot beside it keeps its full color
 * when the computer is away.
 */
function TeammateFace({ picture, isAway, status }: FaceProps) {
  return (
    <View>
      <View style={isAway && { opacity: OFFLINE_AVATAR_OPACITY }}>{picture}</View>
      <TeammateStatusDot status={status} />
    </View>
  )
}

interface CellProps extends FaceProps {
  title: string
  /** What a screen reader says. */
  label: string
  /**
   * Adds no look of its own, since both touchables get null as their disabledStyle; the dimmed
   * picture is what shows that a computer is away.
   */
  disabled?: boolean
  onPress(): void
  testID: string
}

/** A bot or a group in the strip: its picture, and whether it works, waits or failed. */
export function StripCell({ title, label, disabled, onPress, testID, ...face }: CellProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      disabled={disabled}
      disabledStyle={null}
      onPress={onPress}
      testID={testID}
      style={styles.cell}
    >
      <TeammateFace {...face} />
      <Text numberOfLines={1} style={styles.name}>
        {title}
      </Text>
    </Touchable>
  )
}

interface RowProps extends CellProps {
  device?: string
  time: string
  /**
   * A string is wrapped in a one-line text with the preview style. Any other node is drawn as it
   * is and has to bring its own style.
   */
  preview: ReactNode
  /** Nothing where only the dot tells of new messages. */
  unreadCount?: number
  isMentioned?: boolean
}

/** The same in the list of all, with its last words. */
export function TeammateListRow(props: RowProps) {
  // What remains in face is picture, isAway and status, just what TeammateFace takes. A new prop
  // of the row has to be named here, or it ends up there too.
  const {
    title,
    label,
    disabled,
    onPress,
    testID,
    device,
    time,
    preview,
    unreadCount = 0,
    isMentioned,
    ...face
  } = props
  const styles = useThemedStyles(createStyles)
  // The badge is hidden from screen readers, so whatever they should hear must be in label. An
  // empty view with flex 1 takes the free space of the first line and pushes the time to the edge.
  return (
    <Touchable
      accessibilityLabel={label}
      disabled={disabled}
      disabledStyle={null}
      onPress={onPress}
      testID={testID}
      style={styles.row}
    >
      <TeammateFace {...face} />
      <View style={styles.texts}>
        <View style={styles.line}>
          <Text numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          {device ? (
            <Text numberOfLines={1} style={styles.device}>
              {device}
            </Text>
          ) : null}
          <View style={{ flex: 1 }} />
          <Text style={styles.time}>{time}</Text>
        </View>
        <View style={styles.line}>
          <View style={{ flex: 1 }}>
            {typeof preview === 'string' ? (
              <Text numberOfLines={1} style={styles.preview}>
                {preview}
              </Text>
            ) : (
              preview
            )}
          </View>
          {unreadCount > 0 ? (
            <View aria-hidden style={styles.badge} testID={`${testID}.unread`}>
              <Text allowFontScaling={false} style={styles.count}>
                {isMentioned ? '@' : ''}
                {unreadCount > MAX_SHOWN ? `${MAX_SHOWN}+` : unreadCount}
              </Text>
            </View>
          ) : null}
        </View>
      </View>
    </Touchable>
  )
}

const MAX_SHOWN = 99

/**
 * Exported for the working text of a teammate, which comes in as a node and has to look like the
 * plain preview.
 */
export const createPreviewStyle = (colors: Palette) =>
  ({ preview: { ...textStyles.bodySmall, color: colors.textSecondary } }) as const

/**
 * In the first line title and device may shrink while the time keeps its width, so long names are
 * cut before the time is. The minWidth of 0 lets the text column get narrower than its content.
 */
const createStyles = (colors: Palette) =>
  ({
    cell: { width: 64, minHeight: TEAMMATE_AVATAR.stripTarget, alignItems: 'center', gap: spacing.xs },
    name: { ...textStyles.caption, maxWidth: '100%', color: colors.textSecondary },
    row: { minHeight: 72, flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    texts: { flex: 1, minWidth: 0 },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.subtitle, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    device: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    time: { ...textStyles.footnote, flexShrink: 0, color: colors.textSecondary },
    ...createPreviewStyle(colors),
    badge: {
      minWidth: 20,
      alignItems: 'center',
      paddingHorizontal: spacing.xs,
      borderRadius: radius.pill,
      backgroundColor: colors.botUnread,
    },
    count: { ...textStyles.caption, fontWeight: fontWeight.semibold, color: colors.surface },
  }) as const

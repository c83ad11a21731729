/*
 * Shows a message as plain text in one row, or nothing if it has no text. The text is drawn from
 * content of unknown shape, and the role then decides the look: a user's message sits in a bubble
 * on the right, an error gets the error colour.
 */
import { memo } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text'
import type { RemoteMessage } from '../store/message-identity'

/** What a row says, as plain text; null when it has nothing to read. */
export function plainTextOf({ content }: Pick<RemoteMessage, 'content'>): string | null {
  // Text made of nothing but whitespace counts as empty and gives null.
  if (typeof content === 'string') return content.trim() || null
  if (typeof content !== 'object' || content === null) return null
  const { text, message } = content as { text?: unknown; message?: unknown }
  // The first of the two that is a string with visible text wins: a text of '  ' and a message of
  // ' hi ' give 'hi'. Numbers or nested objects are passed over.
  const found = [text, message].find((value) => typeof value === 'string' && value.trim())
  return (found as string | undefined)?.trim() ?? null
}

/**
 * Memoized on the message object, so a changed message must arrive as a new object to be drawn
 * again.
 */
export const MessageTextRow = memo(function MessageTextRow({ message }: { message: RemoteMessage }) {
  const styles = useThemedStyles(createStyles)
  const text = plainTextOf(message)
  if (!text) return null
  const isUser = message.role === 'user'
  return (
    <View style={[styles.row, isUser && styles.userRow]} testID={`message.${message.role}`}>
      <View style={isUser && styles.bubble}>
        <Text selectable style={[styles.text, message.role === 'error' && styles.error]}>
          {text}
        </Text>
      </View>
    </View>
  )
})

const createStyles = (colors: Palette) =>
  ({
    row: { paddingHorizontal: spacing.lg, paddingVertical: spacing.sm },
    userRow: { alignItems: 'flex-end' },
    bubble: {
      maxWidth: '86%',
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
      borderRadius: radius.container,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.ownUserBubble,
    },
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary },
    error: { color: colors.errorText },
  }) as const

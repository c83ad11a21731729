/*
 * Turns tags into chips, each with a coloured dot and the name cut to one line.
 */
import { View } from 'react-native'
import { tagColorFace, useTaskTagName } from '@/labels/tasks/tag-face'
import type { TaskTag } from '@/labels/tasks/task-tags'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

export function TaskTagLabels({ tags }: { tags: readonly TaskTag[] }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const nameOf = useTaskTagName()
  // Returns the bare chips without a container, so the parent must set direction, wrapping and
  // gaps. An empty list draws nothing.
  return tags.map((tag) => (
    <View key={tag.id} style={styles.chip}>
      <View style={[styles.dot, { backgroundColor: tagColorFace(tag.color, colors).fill }]} />
      <Text numberOfLines={1} style={styles.name}>
        {nameOf(tag)}
      </Text>
    </View>
  ))
}

/**
 * A chip is at most as wide as its parent and the name may shrink, so a long name is cut off
 * inside the chip instead of pushing past the edge.
 */
const createStyles = (colors: Palette) =>
  ({
    chip: {
      maxWidth: '100%',
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs + 2,
      paddingHorizontal: spacing.sm + 2,
      paddingVertical: 2,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    dot: { width: 8, height: 8, borderRadius: radius.pill, borderWidth: 1, borderColor: colors.border },
    name: { ...textStyles.caption, flexShrink: 1, color: colors.textPrimary },
  }) as const

/*
 * Shows tags as a row of overlapping dots and puts their names into the accessibility label. With
 * onPress the row is a button, without it an image that lets touches through.
 */
import { Pressable, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { tagColorFace, useTaskTagName } from '@/labels/tasks/tag-face'
import type { TaskTag } from '@/labels/tasks/task-tags'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'

const SIZE = 10
/**
 * Three dots are 10 + 6 + 6 = 22 wide instead of 30.
 */
const OVERLAP = 4

interface DotsProps {
  tags?: readonly TaskTag[]
  /** What lies behind the dots; it keeps them apart. */
  surfaceColor?: string
  /**
   * Left out, it shows all dots, as slice then runs to the end. The label names the hidden tags
   * too.
   */
  maxVisible?: number
  onPress?: () => void
}

/** A task's tags where there is no room for their names. */
export function TaskTagDots({ tags = [], surfaceColor, maxVisible, onPress }: DotsProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const nameOf = useTaskTagName()
  if (tags.length === 0) return null
  const label = `${t('taskTags.title')}: ${tags.map(nameOf).join(', ')}`
  const dots = tags.slice(0, maxVisible).map(({ id, color }, at) => {
    const { fill, outlined } = tagColorFace(color, colors)
    // The ring in the colour of the background separates dots that overlap; a colour marked as
    // outlined gets the border colour instead.
    const ring = outlined ? colors.border : (surfaceColor ?? colors.surface)
    return (
      <View key={id} style={[dot, { marginLeft: at > 0 ? -OVERLAP : 0, backgroundColor: fill, borderColor: ring }]} />
    )
  })
  if (!onPress) {
    return (
      <View accessible accessibilityLabel={label} role="img" pointerEvents="none" style={row} testID="task.tagDots">
        {dots}
      </View>
    )
  }
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      hitSlop={8}
      onPress={(event) => {
        // Keeps the press from also reaching a pressable that the dots lie in.
        event.stopPropagation()
        onPress()
      }}
      style={row}
      testID="task.tagDots"
    >
      {dots}
    </Pressable>
  )
}

const row = { minHeight: 24, flexShrink: 0, flexDirection: 'row', alignItems: 'center' } as const
const dot = { width: SIZE, height: SIZE, borderRadius: radius.pill, borderWidth: 1 } as const

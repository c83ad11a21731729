/*
 * Lays out a plugin's tools as chips and clips them to two rows until expanded. The outer view
 * does the clipping, while the inner one is measured at its full height to tell the parent whether
 * there is more to show. Each chip also reports its own position, so those beyond the second row
 * can be hidden.
 */
import { Wrench } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import { useTextScale } from '@/platform/screen/text-size'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, lineHeight, spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { useDetailStyles } from './detail-styles'

/**
 * Slack for fractional layout values, so rounding doesn't count as another row.
 */
const TOLERANCE = 0.5

interface ChipsProps {
  tools: readonly { name: string }[]
  expanded: boolean
  width?: number
  /** There are more than two rows of them. */
  onOverflowChange: (overflows: boolean) => void
}

/** What agents can have the plugin do; two rows of it until somebody wants to see them all. */
export function PluginToolChips({ tools, expanded, width, onOverflowChange }: ChipsProps) {
  const { colors } = useTheme()
  const styles = useDetailStyles()
  const textScale = useTextScale()
  const [below, setBelow] = useState<ReadonlySet<number>>(new Set())
  const chipHeight = lineHeight.bodySmall * textScale + 2 * spacing.xs
  // Two chips and the gap between them. With a chip height of 24 and a gap of 8 this is 56, so a
  // bottom edge at 56.4 still fits and one at 57 doesn't.
  const most = 2 * chipHeight + spacing.sm
  const place = (at: number, bottom: number) => {
    const isBelow = bottom > most + TOLERANCE
    // Stops here when nothing changed, which spares a render for each layout event.
    if (below.has(at) === isBelow) return
    // Builds on the latest set, since many chips can report before the next render, and copies it
    // because React compares state by identity.
    setBelow((known) => {
      const next = new Set(known)
      if (isBelow) next.add(at)
      else next.delete(at)
      return next
    })
  }
  return (
    <View style={[{ overflow: 'hidden', width }, !expanded && { maxHeight: most }]} testID="plugins.toolChips">
      <View
        onLayout={({ nativeEvent }) => onOverflowChange(nativeEvent.layout.height > most + TOLERANCE)}
        style={styles.chips}
      >
        {tools.map(({ name }, at) => {
          // Clipping alone would leave these chips to screen readers, so they are hidden from them
          // as well.
          const isHidden = !expanded && below.has(at)
          return (
            <View
              key={name}
              aria-hidden={isHidden}
              onLayout={({ nativeEvent: { layout } }) => place(at, layout.y + layout.height)}
              style={[styles.chip, { height: chipHeight }, isHidden && { opacity: 0 }]}
              testID={`plugins.toolChip.${at}`}
            >
              <Wrench size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
              <Text numberOfLines={1} style={styles.chipText}>
                {name}
              </Text>
            </View>
          )
        })}
      </View>
    </View>
  )
}

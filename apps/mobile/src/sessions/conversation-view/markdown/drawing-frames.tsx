import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

/** Of a formula that was never seen before. */
export const FIRST_FORMULA_HEIGHT = 60

interface DrawingFrameProps {
  /** Stands in the frame until what is drawn from it covers it. */
  source: string
  children?: ReactNode
}

/** The place of a diagram. */
export function DiagramFrame({ source, children }: DrawingFrameProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.diagram}>
      <Text aria-hidden={children !== undefined} style={[styles.source, styles.diagramSource]}>
        {source}
      </Text>
      {children}
    </View>
  )
}

interface FormulaFrameProps extends DrawingFrameProps {
  height?: number
  /** The children cover the source. At a broken pixel a line of it would show below them. */
  isDrawn?: boolean
  onWidth?: (width: number) => void
  testID?: string
}

/** The place of a formula on lines of its own. */
export function FormulaFrame(props: FormulaFrameProps) {
  const { source, height = FIRST_FORMULA_HEIGHT, isDrawn = false, onWidth, testID, children } = props
  const styles = useThemedStyles(createStyles)
  return (
    <View
      accessibilityLabel={source}
      onLayout={onWidth && (({ nativeEvent }) => onWidth(Math.round(nativeEvent.layout.width)))}
      style={[styles.formula, { height }]}
      testID={testID}
    >
      {isDrawn ? null : (
        <Text aria-hidden style={[styles.source, styles.formulaSource]}>
          {source}
        </Text>
      )}
      {children}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    diagram: {
      height: 200,
      overflow: 'hidden',
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
    },
    formula: { overflow: 'hidden', borderRadius: radius.container, backgroundColor: colors.surface },
    /** Where the pages of both write it, too: nothing jumps when they take over. */
    source: { ...textStyles.footnote, position: 'absolute', fontFamily: monoFont, color: colors.textSecondary },
    diagramSource: { top: spacing.md, left: spacing.md, right: spacing.md },
    formulaSource: { top: spacing.sm, left: spacing.xs, right: spacing.xs },
  }) as const

/*
 * Draws the controls within a rich answer: a text field, a checkbox, a choice among options and a
 * slider. None of them keeps its own value. Each reads it from the rich document under the slot of
 * its node and writes it back through choose, so the document stays the one source of what is
 * shown. The slider has local state only for its measured width, which it needs to turn a finger
 * position into a value.
 */
import { Check } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import {
  type RichValue,
  richOptions,
  richRange,
  richSlot,
  richString,
} from '../../rich-text/rich-answers/rich-answer-values'
import { type RichNodeProps, useRichDocument } from './rich-document-context'

/**
 * Both the arithmetic of the slider and its styles use this size; they must agree, or the thumb
 * drifts away from the finger.
 */
const THUMB = 28

/** What a control holds now, and how to change it. */
function useRichValue({ node }: RichNodeProps): [RichValue | undefined, (value: RichValue) => void] {
  const { values, choose } = useRichDocument()
  const slot = richSlot(node)
  // choose takes a list of slot and value pairs, and a control sends just one. A slot not yet
  // filled reads as undefined, which each control has to turn into its own blank state.
  return [values.get(slot), (value) => choose([[slot, value]])]
}

export function AnswerInput({ node }: RichNodeProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [value, choose] = useRichValue({ node })
  // Without a label no text is drawn above the field, and the placeholder takes its place for
  // screen readers.
  const label = richString(node, 'label')
  return (
    <View style={styles.field}>
      {label ? <Text style={styles.label}>{label}</Text> : null}
      <TextInput
        accessibilityLabel={label || richString(node, 'placeholder')}
        multiline={node.props.multiline === true}
        onChangeText={choose}
        placeholder={richString(node, 'placeholder')}
        placeholderTextColor={colors.textPlaceholder}
        style={styles.input}
        value={String(value ?? '')}
      />
    </View>
  )
}

export function AnswerCheck({ node }: RichNodeProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [value, choose] = useRichValue({ node })
  // Only the boolean true counts as checked. An unfilled slot is therefore unchecked, and the
  // first press stores true.
  const checked = value === true
  const label = richString(node, 'label')
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityRole="checkbox"
      accessibilityState={{ checked }}
      onPress={() => choose(!checked)}
      style={styles.check}
    >
      <View style={[styles.box, checked && styles.checked]}>
        {checked ? <Check size={iconSize.sm} strokeWidth={iconStroke.medium} color={colors.ctaText} /> : null}
      </View>
      <Text style={styles.text}>{label}</Text>
    </Touchable>
  )
}

export function AnswerSelect({ node }: RichNodeProps) {
  const styles = useThemedStyles(createStyles)
  const [value, choose] = useRichValue({ node })
  const label = richString(node, 'label')
  return (
    <View accessibilityRole="radiogroup" accessibilityLabel={label} style={styles.field}>
      {label ? <Text style={styles.label}>{label}</Text> : null}
      <View style={styles.options}>
        {richOptions(node).map((option) => {
          // While the slot is unfilled no option matches. Pressing the selected option stores the
          // same value again, so a choice can be changed here but not cleared.
          const selected = option.value === value
          return (
            <Touchable
              key={option.value}
              accessibilityLabel={option.label}
              accessibilityRole="radio"
              accessibilityState={{ checked: selected }}
              onPress={() => choose(option.value)}
              style={[styles.option, selected && styles.selected]}
            >
              <Text style={styles.text}>{option.label}</Text>
            </Touchable>
          )
        })}
      </View>
    </View>
  )
}

/** A slider that holds on to the finger that moves it. */
export function AnswerRange({ node }: RichNodeProps) {
  const styles = useThemedStyles(createStyles)
  const [current, choose] = useRichValue({ node })
  // Stays 0 until onLayout has run.
  const [width, setWidth] = useState(0)
  const { min, max, step, value } = richRange(node, current)
  // How far the left edge of the thumb can travel: a width of 328 leaves 300. The lower bound of 1
  // keeps the division in follow valid before the width is known.
  const usable = Math.max(1, width - THUMB)
  const label = richString(node, 'label')
  // People and sums would otherwise get three steps of 0.1 as 0.30000000000000004.
  const to = (next: number) => choose(Math.min(max, Math.max(min, Number(next.toPrecision(12)))))
  // Turns a position into a value so that the centre of the thumb comes to lie under the finger.
  // With 300 usable, a range from 0 to 10 and steps of 2, x = 164 gives (164 - 14) / 300 = 0.5,
  // which is 2.5 steps, rounded to 3, so the value is 6.
  const follow = (x: number) => {
    // A finger beyond either end counts as being at that end.
    const fraction = Math.min(1, Math.max(0, (x - THUMB / 2) / usable))
    // Steps are counted from min, so a range that starts at 1 with steps of 2 gives 1, 3, 5. If
    // the range is not a whole number of steps, rounding can overshoot and the limit in to brings
    // it back: from 0 to 10 by 4, the far end rounds to 12 and becomes 10.
    to(min + step * Math.round((fraction * (max - min)) / step))
  }
  // Track and thumb ignore touches so that locationX is measured from the range view; with the
  // thumb as target it would count from the thumb's own edge and the value would jump. Refusing
  // the termination request keeps a surrounding scroll view from taking over the drag. Increment
  // and decrement also pass through to, so at max another increment leaves the value at max.
  return (
    <View style={styles.field}>
      <View style={styles.labels}>
        <Text style={styles.label}>{label}</Text>
        <Text style={styles.label}>{String(value)}</Text>
      </View>
      <View
        accessible
        accessibilityActions={[{ name: 'increment' }, { name: 'decrement' }]}
        accessibilityLabel={label}
        accessibilityRole="adjustable"
        accessibilityValue={{ min, max, now: value }}
        onAccessibilityAction={({ nativeEvent }) => to(value + (nativeEvent.actionName === 'increment' ? step : -step))}
        onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        onMoveShouldSetResponder={() => true}
        onResponderGrant={({ nativeEvent }) => follow(nativeEvent.locationX)}
        onResponderMove={({ nativeEvent }) => follow(nativeEvent.locationX)}
        onResponderTerminationRequest={() => false}
        onStartShouldSetResponder={() => true}
        style={styles.range}
        testID="message.richAnswer.range"
      >
        <View pointerEvents="none" style={styles.track} />
        <View pointerEvents="none" style={[styles.thumb, { left: ((value - min) / (max - min)) * usable }]} />
      </View>
    </View>
  )
}

/**
 * The track is inset by half a thumb on both sides, so its ends lie under the centre of the thumb
 * at min and at max. The thumb is positioned absolutely because its left offset is calculated from
 * the value.
 */
const createStyles = (colors: Palette) =>
  ({
    field: { gap: spacing.xs },
    label: { ...textStyles.footnote, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
    labels: { flexDirection: 'row', justifyContent: 'space-between', gap: spacing.md },
    text: { ...textStyles.body, flexShrink: 1, color: colors.textPrimary },
    input: {
      fontSize: textStyles.body.fontSize,
      minHeight: 44,
      paddingHorizontal: spacing.lg,
      paddingVertical: 10,
      borderRadius: 22,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      color: colors.textPrimary,
      backgroundColor: colors.surfaceElevated,
    },
    check: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 44 },
    box: {
      width: 22,
      height: 22,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: 6,
      borderWidth: 1,
      borderColor: colors.borderStrong,
    },
    checked: { borderColor: colors.cta, backgroundColor: colors.cta },
    options: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    option: {
      minHeight: 44,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      borderWidth: 1,
      borderColor: colors.border,
    },
    selected: { borderColor: colors.borderStrong, backgroundColor: colors.surfaceListExpanded },
    range: { height: 44, justifyContent: 'center' },
    track: { height: 4, marginHorizontal: THUMB / 2, borderRadius: radius.pill, backgroundColor: colors.borderStrong },
    thumb: {
      position: 'absolute',
      width: THUMB,
      height: THUMB,
      borderRadius: radius.pill,
      backgroundColor: colors.textPrimary,
    },
  }) as const

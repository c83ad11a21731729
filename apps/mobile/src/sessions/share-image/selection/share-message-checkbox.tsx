/*
 * Draws the round tick mark and a touch layer that ticks one message in the shared selection
 * store. The press is judged in two steps: where and when the finger came down is noted first, and
 * the release is measured against it, so that a scroll or a long hold changes nothing. Whether the
 * message is ticked is not kept here but read back from the store, so a change made elsewhere
 * shows too.
 */
import { Check } from 'lucide-react-native'
import { useRef } from 'react'
import { type GestureResponderEvent, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import {
  shareSelectionStore,
  shareSelectionTapMoved,
  shouldCommitShareSelectionTap,
  type TouchPlace,
} from './share-selection'
import { useIsMessageSelected } from './use-share-selection'

const MARK = 24

export function ShareCheckboxMark({ checked }: { checked: boolean }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={[styles.mark, checked && styles.checked]}>
      {checked ? <Check size={iconSize.glyph} strokeWidth={iconStroke.bold} color={colors.ctaText} /> : null}
    </View>
  )
}

interface ShareMessageCheckboxProps {
  clientId: string
  disabled?: boolean
}

/** Room for the mark, beside the message. */
export const SHARE_CHECKBOX_ROOM = MARK + spacing.md

/**
 * Ticks the message over which it lies. Around it, it would draw the message anew, and a link that is pressed there would
 * lead away from the selection.
 */
export function ShareMessageCheckbox({ clientId, disabled }: ShareMessageCheckboxProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const checked = useIsMessageSelected(clientId)
  // A ref and not state, since noting where a finger came down must not render the message's layer
  // again.
  const touch = useRef<(TouchPlace & { at: number }) | null>(null)
  // A touch that goes from 0,0 to 6,8 has moved 10 points, more than the 8 allowed, and leaves the
  // tick as it was; one that moves 3 points in 200 ms toggles it.
  const press = ({ timeStamp, nativeEvent }: GestureResponderEvent) => {
    const start = touch.current
    // Emptied before the decision, so that a later press without a touch is not measured against
    // this old start and refused as too long.
    touch.current = null
    // Keys and screen readers press without a touch.
    const isTap =
      !start ||
      shouldCommitShareSelectionTap({
        durationMs: timeStamp - start.at,
        moved: shareSelectionTapMoved(start, nativeEvent),
      })
    if (isTap) shareSelectionStore.toggle(clientId)
  }
  return (
    <Touchable
      accessibilityLabel={t('session.shareImage.tick')}
      accessibilityRole="checkbox"
      accessibilityState={{ checked }}
      disabled={disabled}
      onPressIn={({ timeStamp, nativeEvent: { pageX, pageY } }) => {
        touch.current = { pageX, pageY, at: timeStamp }
      }}
      onPress={press}
      style={styles.touch}
      testID="session.shareImage.message"
    >
      <ShareCheckboxMark checked={checked} />
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    touch: { ...StyleSheet.absoluteFill, alignItems: 'flex-start', paddingVertical: spacing.sm },
    mark: {
      width: MARK,
      height: MARK,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: 1.5,
      borderColor: colors.borderStrong,
      backgroundColor: colors.surface,
    },
    checked: { borderColor: colors.cta, backgroundColor: colors.cta },
  }) as const

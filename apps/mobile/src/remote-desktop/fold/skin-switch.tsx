/*
 * Shows the name and number of the current skin and reports the neighbouring one when tapped or
 * swiped. The outer view watches touches in the capture phase: it notes where one begins, leaves
 * it to the button inside, and takes it over only once it clearly moves sideways. The skin itself
 * belongs to the caller.
 */
import { useRef } from 'react'
import { type GestureResponderEvent, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing, typeScale } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { DECK_RAIL } from './fold-layout'
import { FOLD_DESKTOP_SKINS, type FoldSkin, neighbourSkin } from './skins'

/**
 * Distance at which a movement is taken from the button, well below the distance that changes the
 * skin.
 */
const BEGIN = 12
const SWIPE = 48
/**
 * Keeps slanted movements out: 30 across and 20 down fails, because 30 is not more than 1.5 times
 * 20, while 31 across passes.
 */
const isAcross = ({ dx, dy }: { dx: number; dy: number }, least: number) =>
  Math.abs(dx) >= least && Math.abs(dx) > 1.5 * Math.abs(dy)

interface SkinSwitchProps {
  skin: FoldSkin
  onChange: (skin: FoldSkin) => void
}

/** Names the look and leads to the next one, by a tap or a swipe. */
export function FoldDesktopSkinSwitch({ skin, onChange }: SkinSwitchProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const start = useRef({ x: 0, y: 0 })
  const name = t(`remoteDesktop.skin_${skin}`)
  const wayOf = ({ nativeEvent: { pageX, pageY } }: GestureResponderEvent) => ({
    dx: pageX - start.current.x,
    dy: pageY - start.current.y,
  })
  return (
    <View
      onStartShouldSetResponderCapture={({ nativeEvent: { pageX, pageY } }) => {
        start.current = { x: pageX, y: pageY }
        // Refusing here lets the button become the responder, so taps still work; the start point
        // has been noted all the same.
        return false
      }}
      onMoveShouldSetResponderCapture={(event) => isAcross(wayOf(event), BEGIN)}
      onResponderRelease={(event) => {
        const way = wayOf(event)
        // A swipe to the left leads on, one to the right leads back. One that was taken over at 12
        // but ends short of 48 changes nothing.
        if (isAcross(way, SWIPE)) onChange(neighbourSkin(skin, way.dx < 0 ? 1 : -1))
      }}
      style={{ minHeight: DECK_RAIL, alignItems: 'center', justifyContent: 'center' }}
      testID="remoteDesktop.skinSwipe"
    >
      <Touchable
        accessibilityLabel={`${t('remoteDesktop.nextSkin')}: ${name}`}
        accessibilityHint={t('remoteDesktop.skinSwipeHint')}
        onPress={() => onChange(neighbourSkin(skin, 1))}
        style={{ minHeight: DECK_RAIL, justifyContent: 'center', paddingHorizontal: spacing.lg }}
        testID="remoteDesktop.skinSwitch"
      >
        <Text style={{ fontSize: typeScale.caption, color: colors.textSecondary }}>
          {`${name}  ‹  ${FOLD_DESKTOP_SKINS.indexOf(skin) + 1} / ${FOLD_DESKTOP_SKINS.length}  ›`}
        </Text>
      </Touchable>
    </View>
  )
}

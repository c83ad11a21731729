/*
 * Draws the brand as vectors: the mark, the mark with its lettering, and the gradient behind the
 * sign-in screen. The pieces nest, with the mark inside the lettering and the lettering inside the
 * labelled brand view, so a change to the mark shows in each of them. Colours come from the theme
 * at render time, and sizes inside a drawing are units of its view box, not pixels.
 */
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import Svg, { Circle, Defs, G, LinearGradient, Path, Rect, Stop, Text as SvgText } from 'react-native-svg'
import { textFont } from '@/platform/screen/fonts'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import { useTheme } from '@/theme/theme-provider'
import { quenmarLockup } from '@/theme/tokens'
import { STUDIO_LETTERING } from './studio-lettering'

/** The Q of the edition, in a box of 42 by 42. */
function LogoMark() {
  // This returns a bare group without an Svg around it, so it has to be rendered inside one. With
  // half its stroke the ring reaches 14.5 units from its centre at 21, which leaves room for the
  // tail down to 35.5.
  const { colors } = useTheme()
  return (
    <G>
      <Circle cx={21} cy={21} r={12.5} stroke={colors.textPrimary} strokeWidth={4} fill="none" />
      <Path d="M25 25.5 L35 35.5" stroke={colors.login.brandAccent} strokeWidth={4} strokeLinecap="round" />
    </G>
  )
}

/** The box of the lettering, and how high the mark in it stands. */
export const BRAND_LETTERING = { width: 302, markHeight: 42 }

/** The mark and the name, for drawings of any kind. */
export function BrandLettering() {
  // The first word is live text in the app's font, while the second is a ready outline. Dividing
  // the lockup's font size by 1000 scales that outline, and both are placed at a height of 26.
  // Changing the font or the letter spacing can make the text run into the outline, which stays at
  // 216.
  const { colors } = useTheme()
  return (
    <G>
      <LogoMark />
      <SvgText
        x={54}
        y={26}
        fill={colors.textPrimary}
        fontSize={quenmarLockup.nameFontSize}
        fontFamily={textFont}
        fontWeight="500"
        letterSpacing={3}
      >
        QUENMAR’S
      </SvgText>
      <G x={216} y={26} scale={quenmarLockup.studioFontSize / 1000}>
        <Path d={STUDIO_LETTERING} fill={colors.textPrimary} />
      </G>
    </G>
  )
}

/** The edition's mark with its name, and its tagline unless there is no room for one. */
export function QuenmarBrand({ compact = false, style }: { compact?: boolean; style?: StyleProp<ViewStyle> }) {
  // The outer view carries the spoken name and the drawing is hidden from screen readers, so the
  // brand is read once as an image. The view box stays 52 high in compact form too, so leaving out
  // the tagline does not resize or move the mark.
  const { colors } = useTheme()
  return (
    <View accessible accessibilityRole="image" accessibilityLabel={DISPLAY_BRAND_NAME} style={style}>
      <Svg width="100%" height="100%" viewBox="0 0 302 52" aria-hidden>
        <G x={0} y={3}>
          <BrandLettering />
        </G>
        {compact ? null : (
          <SvgText
            x={54}
            y={46}
            fill={colors.textSecondary}
            fontFamily={textFont}
            fontSize={quenmarLockup.taglineFontSize}
            letterSpacing={1.9}
          >
            PRIVATE AGENT WORKSPACE
          </SvgText>
        )}
      </Svg>
    </View>
  )
}

/**
 * The square view box matches the mark's own box of 42, so the size scales it without cropping.
 */
export function QuenmarLogo({ size }: { size: number }) {
  return (
    <Svg width={size} height={size} viewBox="0 0 42 42" aria-hidden>
      <LogoMark />
    </Svg>
  )
}

/**
 * Fills its parent and lets touches through to what lies beneath it. The gradient runs from the
 * top left corner to the bottom right, and the rectangle finds it by its id.
 */
export function QuenmarBackground() {
  const { colors } = useTheme()
  return (
    <View aria-hidden pointerEvents="none" style={StyleSheet.absoluteFill}>
      <Svg width="100%" height="100%">
        <Defs>
          <LinearGradient id="login-background" x1="0" y1="0" x2="1" y2="1">
            <Stop offset="0" stopColor={colors.login.bgBase} />
            <Stop offset="1" stopColor={colors.login.gradientTint} />
          </LinearGradient>
        </Defs>
        <Rect width="100%" height="100%" fill="url(#login-background)" />
      </Svg>
    </View>
  )
}

/*
 * Stacks the skin switch, the key surface and a touchpad band in one column and keeps no state of
 * its own. The wiring in `keys` goes whole to the key surface, while the pad takes only its send
 * and enabled, so both reach the computer through one send function. Skin changes and presses of
 * the operations button are handed up through callbacks.
 */
import { Ellipsis } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { type KeyWiring, RemoteKeySurface } from '../keyboard/key-surface'
import type { SafeInsets } from './fold-layout'
import { FoldDesktopSkinSwitch } from './skin-switch'
import type { FoldSkin } from './skins'
import { FoldTouchpad } from './touchpad'

interface FoldKeyboardProps {
  keys: KeyWiring
  skin: FoldSkin
  onSkinChange: (skin: FoldSkin) => void
  onOperations: () => void
  clipboard: ReactNode
  safeInsets: SafeInsets
}

/** The computer's keyboard with a touchpad under it. */
export function FoldDesktopKeyboard(props: FoldKeyboardProps) {
  const { keys, skin, onSkinChange, onOperations, clipboard, safeInsets } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Adds a small margin to the safe insets of three sides; the top inset is not applied here.
  const padding = {
    paddingBottom: safeInsets.bottom + spacing.sm,
    paddingLeft: safeInsets.left + spacing.sm,
    paddingRight: safeInsets.right + spacing.sm,
  }
  // The button ends up in the stripEnd array, where React tells elements apart by key, so a
  // clipboard element must bring its own key too.
  const operations = (
    <HomeHeaderGlassButton
      key="operations"
      accessibilityLabel={t('remoteDesktop.operations')}
      onPress={onOperations}
      size={36}
      testID="remoteDesktop.foldOperations"
    >
      <Ellipsis size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    </HomeHeaderGlassButton>
  )
  // The opacity only dims, which is why enabled is passed on to the pad as well. The skin switch
  // stands outside the dimmed body. The bare pad fills the whole band, so touches beside the
  // centred plate count too.
  return (
    <View style={[styles.keyboard, padding]} testID="remoteDesktop.foldKeyboard">
      <FoldDesktopSkinSwitch skin={skin} onChange={onSkinChange} />
      <View style={[styles.body, !keys.enabled && styles.disabled]}>
        <View style={styles.keys}>
          <RemoteKeySurface {...keys} mode="keyboard" compact strip={{}} stripEnd={[clipboard, operations]} />
        </View>
        <View style={styles.band}>
          <View pointerEvents="none" style={styles.plate} />
          <FoldTouchpad bare send={keys.send} enabled={keys.enabled} />
        </View>
      </View>
    </View>
  )
}

/**
 * In a body 400 high the band is 128 and the plate 243.2 wide; below 300 the minimum of 96 takes
 * over. The keys get the rest.
 */
const createStyles = (colors: Palette) =>
  ({
    keyboard: { flex: 1, backgroundColor: colors.surfaceChip },
    body: { flex: 1, gap: spacing.md },
    disabled: { opacity: 0.4 },
    keys: { flex: 1, minHeight: 0 },
    band: { flexShrink: 0, height: '32%', minHeight: 96, alignItems: 'center' },
    plate: {
      height: '100%',
      maxWidth: '100%',
      aspectRatio: 1.9,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.borderTranslucent,
      backgroundColor: colors.surfaceElevated,
    },
  }) as const

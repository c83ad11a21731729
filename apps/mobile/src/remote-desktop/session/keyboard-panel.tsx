/*
 * Shows the keyboard panel below the picture: a bar with mode, copy, paste and close buttons, and
 * under it a full key surface. While the phone's own keyboard types, the large surface goes away
 * and a strip of extra keys moves into the bar instead. The panel keeps no state of its own; its
 * owner decides mode and size through props, and the buttons only report back.
 */
import { ClipboardCopy, ClipboardPaste, Keyboard, Type, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { type KeyWiring, RemoteKeySurface } from '../keyboard/key-surface'

/**
 * Used for both the bar and the key strip inside it, so the two have to stay equal for the keys to
 * fit.
 */
const BAR = 44
const BAR_STRIP = { height: BAR }
/**
 * An upper limit, not a fixed height: the surface takes at most half of the window. A window 800
 * high gives 280, one 400 high gives 200.
 */
const KEYBOARD_HEIGHT = 280

/**
 * The inherited wiring is passed on untouched, as both key surfaces get all props spread into
 * them. The explicit mode, compact and strip come after the spread and so win over props of the
 * same name.
 */
interface KeyboardPanelProps extends KeyWiring {
  landscape: boolean
  /** It has all of its place for itself. */
  fills: boolean
  /** The phone's own keyboard types; only a row of keys that it lacks stays. */
  isInputMethod: boolean
  /**
   * Called by the same button in both modes, so the owner has to turn isInputMethod round itself.
   */
  onMode: () => void
  onClipboard: (action: 'copy' | 'paste') => void
  onClose: () => void
}

export function KeyboardPanel(props: KeyboardPanelProps) {
  const { isInputMethod, landscape, fills } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { height } = useAdaptiveWindow()
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  // The icon and its label name the mode that a press leads to, not the present one: the keyboard
  // icon shows while the phone's own keyboard is in use.
  const ModeIcon = isInputMethod ? Keyboard : Type
  // The panel stretches only when it holds the large surface. With the phone's keyboard in use it
  // shrinks to the bar, even if fills is set.
  return (
    <View style={[styles.panel, fills && !isInputMethod && styles.filling]} testID="remoteDesktop.keyboardPanel">
      <View style={styles.bar}>
        <HomeHeaderGlassButton
          accessibilityLabel={t(isInputMethod ? 'remoteDesktop.computerKeyboard' : 'remoteDesktop.inputMethod')}
          onPress={props.onMode}
          testID="remoteDesktop.keyboardMode"
        >
          <ModeIcon {...icon} />
        </HomeHeaderGlassButton>
        <View style={styles.keys}>
          {isInputMethod ? <RemoteKeySurface key="bar" {...props} mode="bar" compact strip={BAR_STRIP} /> : null}
        </View>
        <HomeHeaderGlassButton
          accessibilityLabel={t('remoteDesktop.copy')}
          onPress={() => props.onClipboard('copy')}
          testID="remoteDesktop.copy"
        >
          <ClipboardCopy {...icon} />
        </HomeHeaderGlassButton>
        <HomeHeaderGlassButton
          accessibilityLabel={t('remoteDesktop.paste')}
          onPress={() => props.onClipboard('paste')}
          testID="remoteDesktop.paste"
        >
          <ClipboardPaste {...icon} />
        </HomeHeaderGlassButton>
        <HomeHeaderGlassButton
          accessibilityLabel={t('remoteDesktop.close')}
          onPress={props.onClose}
          testID="remoteDesktop.closeKeyboard"
        >
          <X {...icon} />
        </HomeHeaderGlassButton>
      </View>
      {isInputMethod ? null : (
        <View
          style={[styles.keyboard, fills ? styles.filling : { height: Math.min(KEYBOARD_HEIGHT, height / 2) }]}
          testID="remoteDesktop.keyboardSurface"
        >
          <RemoteKeySurface key="keyboard" {...props} mode="keyboard" compact={!landscape} />
        </View>
      )}
    </View>
  )
}

/**
 * The zero minimum sizes let the key areas shrink below their content, so that a wide row of keys
 * does not push the buttons out of the bar.
 */
const createStyles = (colors: Palette) =>
  ({
    panel: { backgroundColor: colors.surfaceChip },
    filling: { flex: 1, minHeight: 0 },
    bar: { flexDirection: 'row', height: BAR },
    keys: { flex: 1, minWidth: 0 },
    keyboard: { padding: spacing.xs },
  }) as const

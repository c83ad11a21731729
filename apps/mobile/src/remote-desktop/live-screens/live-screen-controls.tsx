/*
 * Shows the controls for a remote device's live picture in one of three forms: a floating button,
 * the panel it opens, or a bar while the zoom is being adjusted. The owner holds the state of the
 * picture, orientation and connection and gets changes back through callbacks; whether the panel
 * is open is the only state kept here. Device buttons arrive already grouped, and each group
 * becomes a row that is left out when empty. The smaller components below draw the header, the
 * buttons and the rows.
 */
import {
  Glasses,
  LogOut,
  type LucideIcon,
  SlidersHorizontal,
  Smartphone,
  SquareDot,
  Tablet,
  Tv,
} from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { Pressable, StyleSheet, View } from 'react-native'
import type { LiveScreenPlatform } from 'tamber-shared/remote-desktop/live-screens'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowOptionButton } from '@/ui/buttons/choice-buttons'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Touchable } from '@/ui/buttons/touchable'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { Text } from '@/ui/text/text'
import { FloatingButton } from './floating-button'
import type { arrangeLiveScreenButtons, LiveScreenAction } from './live-screen-buttons'
import { LIVE_SCREEN_ICONS } from './live-screen-icons'

export type PictureMode = 'fit' | 'fill' | 'zoom'
const PICTURES = [
  { id: 'fit', label: 'pictureFit' },
  { id: 'fill', label: 'pictureFill' },
  { id: 'zoom', label: 'pictureZoom' },
] as const
/**
 * Typed by the platform union, so a platform added there without an icon here does not compile.
 */
const PLATFORM_ICONS: Record<LiveScreenPlatform, LucideIcon> = {
  ...{ ios: Smartphone, android: Smartphone, ipados: Tablet, tvos: Tv, visionos: Glasses },
}

/**
 * Devices may report buttons without an icon of their own; these get a neutral one instead of
 * failing to draw.
 */
const iconOf = (key: string) => LIVE_SCREEN_ICONS[key] ?? SquareDot

interface LiveScreenControlsProps {
  platform: LiveScreenPlatform
  name: string
  status: { text: string; tone: 'live' | 'connecting' | 'failed' }
  buttons: ReturnType<typeof arrangeLiveScreenButtons>
  /** Null for a device that takes no typed text. */
  onKeyboard: (() => void) | null
  orientation: { following: boolean; onFollow: (follows: boolean) => void }
  /**
   * While editing is set, the zoom bar takes the place of the button and the panel until onDone
   * makes the owner clear it.
   */
  picture: { value: PictureMode; editing: boolean; onChange: (mode: PictureMode) => void; onDone: () => void }
  /**
   * Disables what acts on the device, including the keyboard and the follow switch. The picture
   * modes, settings and the way back stay usable.
   */
  inputDisabled: boolean
  onSettings: () => void
  onBack: () => void
  hidden: boolean
}

/** The buttons of the other device, behind one that floats at the edge of its picture. */
export function LiveScreenControls(props: LiveScreenControlsProps) {
  const { platform, buttons, picture, inputDisabled } = props
  const [isOpen, setOpen] = useState(false)
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  useBackCloses(isOpen, () => setOpen(false))
  const Icon = PLATFORM_ICONS[platform]
  // Wraps work that needs the screen to itself, such as the keyboard, the settings or zooming: the
  // panel closes first, then the work runs. Volume, posture and rotation are not wrapped, so the
  // panel stays open and they can be pressed again and again.
  const then = (work: () => void) => () => {
    setOpen(false)
    work()
  }
  // The early returns come after the hooks, because React needs the same hooks in the same order
  // on each render. The open state therefore also outlives a time of being hidden.
  if (props.hidden) return null
  // Comes before the question whether the panel is open, so editing wins. Choosing zoom has closed
  // the panel already, and the floating button is what returns after it.
  if (picture.editing)
    return (
      <View pointerEvents="box-none" style={styles.zoomBar}>
        <Text style={styles.hint}>{t('remoteDesktop.zoomHint')}</Text>
        <MainWindowOptionButton
          label={t('remoteDesktop.zoomDone')}
          selected
          density="default"
          onPress={picture.onDone}
          testID="liveScreen.zoomDone"
        />
      </View>
    )
  if (!isOpen)
    return (
      <FloatingButton label={t('remoteDesktop.deviceMenu')} onPress={() => setOpen(true)} testID="liveScreen.menu">
        <Icon size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </FloatingButton>
    )
  // The keyboard is made to look like one more device button, so it shares the grid, the icon
  // lookup and the disabled state. For a device without typed text the list is empty and nothing
  // is added.
  const keyboard: LiveScreenAction[] = props.onKeyboard
    ? [{ key: 'keyboard', label: t('remoteDesktop.keyboard'), onPress: then(props.onKeyboard) }]
    : []
  // The full-size Pressable comes first and so lies beneath the card: a tap beside the card closes
  // the panel, one on the card does not reach it. In the header onSettings must follow the spread
  // props, or the version that closes the panel would be overwritten.
  return (
    <View style={StyleSheet.absoluteFill}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('remoteDesktop.close')}
        onPress={() => setOpen(false)}
        style={StyleSheet.absoluteFill}
        testID="liveScreen.closeMenu"
      />
      <View style={styles.card} testID="liveScreen.panel">
        <Header {...props} onSettings={then(props.onSettings)} />
        <View style={styles.actions}>
          {[...buttons.menu, ...keyboard].map((action) => (
            <ActionButton key={action.key} action={action} disabled={inputDisabled} />
          ))}
        </View>
        {buttons.volume.length > 0 ? (
          <Row label={t('remoteDesktop.volume')}>
            {buttons.volume.map((action) => (
              <ChipButton key={action.key} action={action} disabled={inputDisabled} />
            ))}
          </Row>
        ) : null}
        {buttons.postures.length > 0 ? (
          <Row label={t('remoteDesktop.posture')}>
            {buttons.postures.map((action) => (
              <ChipButton key={action.key} action={action} disabled={inputDisabled} />
            ))}
          </Row>
        ) : null}
        {buttons.rotate.length > 0 ? (
          <Row label={t('remoteDesktop.orientation')}>
            {buttons.rotate.map((action) => (
              <ChipButton key={action.key} action={action} disabled={inputDisabled} />
            ))}
            <ChipButton
              action={{
                ...{ key: 'follow', label: t('remoteDesktop.orientationFollow') },
                // Asks for the opposite of the present state. The switch itself changes only when
                // the owner passes a new value for following.
                onPress: () => props.orientation.onFollow(!props.orientation.following),
              }}
              isOn={props.orientation.following}
              disabled={inputDisabled}
            />
          </Row>
        ) : null}
        <Row label={t('remoteDesktop.picture')}>
          {PICTURES.map(({ id, label }) => (
            <MainWindowOptionButton
              key={id}
              variant="segmented"
              density="default"
              label={t(`remoteDesktop.${label}`)}
              selected={picture.value === id}
              onPress={id === 'zoom' ? then(() => picture.onChange(id)) : () => picture.onChange(id)}
              testID={`liveScreen.picture.${id}`}
            />
          ))}
        </Row>
      </View>
    </View>
  )
}

/**
 * Takes the props of the whole panel but reads only these four. onBack is called as it is, without
 * closing the panel first.
 */
function Header({ name, status, onSettings, onBack }: LiveScreenControlsProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The three tones are the keys of this table; the text beside the dot tells the same in words,
  // so colour is not the only sign.
  const dot = { live: colors.statusDone, connecting: colors.textTertiary, failed: colors.statusError }[status.tone]
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  return (
    <View style={styles.header}>
      <View style={styles.titles}>
        <Text accessibilityRole="header" numberOfLines={1} style={styles.name}>
          {name}
        </Text>
        <View style={styles.status}>
          <View style={[styles.dot, { backgroundColor: dot }]} />
          <Text numberOfLines={1} style={styles.statusText}>
            {status.text}
          </Text>
        </View>
      </View>
      <HomeHeaderGlassButton
        accessibilityLabel={t('remoteDesktop.settings')}
        onPress={onSettings}
        testID="liveScreen.settings"
      >
        <SlidersHorizontal {...icon} />
      </HomeHeaderGlassButton>
      <HomeHeaderGlassButton accessibilityLabel={t('remoteDesktop.back')} onPress={onBack} testID="liveScreen.back">
        <LogOut {...icon} />
      </HomeHeaderGlassButton>
    </View>
  )
}

interface ButtonProps {
  action: LiveScreenAction
  disabled: boolean
  /**
   * Left out, the button is a plain one. True or false makes it a switch, so false does not mean
   * the same as a missing value.
   */
  isOn?: boolean
}

/**
 * A cell in the grid of the menu, with its label written under the icon.
 */
function ActionButton({ action: { key, label, onPress }, disabled }: ButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const Icon = iconOf(key)
  return (
    <Touchable
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={styles.action}
      testID={`liveScreen.action.${key}`}
    >
      <View style={styles.round}>
        <Icon size={iconSize.xl} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </View>
      <Text numberOfLines={1} style={styles.actionLabel}>
        {label}
      </Text>
    </Touchable>
  )
}

/**
 * Shows an icon alone, so the label reaches only screen readers and the row's title has to say
 * what the icons are about. It is announced as a switch with its checked state when isOn is given,
 * and as a button otherwise.
 */
function ChipButton({ action: { key, label, onPress }, disabled, isOn }: ButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const Icon = iconOf(key)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityRole={isOn === undefined ? 'button' : 'switch'}
      accessibilityState={isOn === undefined ? undefined : { checked: isOn }}
      disabled={disabled}
      onPress={onPress}
      style={[styles.chip, isOn && styles.chosen]}
      testID={`liveScreen.${key}`}
    >
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={isOn ? colors.ctaText : colors.textPrimary} />
    </Touchable>
  )
}

/**
 * The title has a fixed width, so the buttons of all rows begin at the same place; they share the
 * remaining width.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.row}>
      <Text numberOfLines={1} style={styles.rowLabel}>
        {label}
      </Text>
      <View style={styles.rowEnd}>{children}</View>
    </View>
  )
}

/**
 * The card spans the width between its margins up to 400 and is centred by the automatic margins
 * beyond that. An action takes a quarter of the width, so four fit in a line before the next
 * begins. The zero minimum width of the titles lets a long name be cut short instead of pushing
 * the header's buttons out.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      position: 'absolute',
      left: spacing.md,
      right: spacing.md,
      bottom: spacing.md,
      maxWidth: 400,
      marginHorizontal: 'auto',
      padding: spacing.lg,
      gap: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.sheetSurface,
    },
    header: { flexDirection: 'row', alignItems: 'center', marginRight: -11 },
    titles: { flex: 1, minWidth: 0 },
    name: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    status: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    dot: { width: 8, height: 8, borderRadius: radius.pill },
    statusText: { ...textStyles.caption, color: colors.textSecondary, flexShrink: 1 },
    actions: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-start', rowGap: spacing.md },
    action: { width: '25%', alignItems: 'center', gap: spacing.xs },
    round: {
      width: 52,
      height: 52,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    actionLabel: { ...textStyles.caption, color: colors.textSecondary },
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    rowLabel: { ...textStyles.footnote, fontWeight: fontWeight.semibold, width: 84, color: colors.textTertiary },
    rowEnd: { flex: 1, flexDirection: 'row', gap: spacing.sm },
    chip: {
      flex: 1,
      minHeight: 44,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    chosen: { backgroundColor: colors.cta },
    zoomBar: {
      position: 'absolute',
      left: spacing.md,
      right: spacing.md,
      bottom: spacing.md,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      padding: spacing.md,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceTranslucent,
    },
    hint: { ...textStyles.footnote, flex: 1, color: colors.textPrimary },
  }) as const

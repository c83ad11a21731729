/*
 * Draws the row at the top of a chat: an optional back button, a touchable area with mark, title
 * and subtitle, and the actions at the end. Presses on back, name and settings go through
 * `withoutKeyboard`, so the keyboard is dismissed before the caller's callback runs. While
 * `controlsReady` is false the name and the settings button are disabled, but the back button
 * keeps working. The header and `ChatIdentitySubtitle` take their styles from the same
 * `createStyles`, so a subtitle built by a caller can look like the header's own.
 */
import { type LucideIcon, SlidersHorizontal } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { Keyboard, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, navigationChrome, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

/** The box that holds the avatar in the header; avatars are made to its size. */
export const CHAT_HEADER_MARK_SIZE = 32
/**
 * A minimum and not a fixed height: the row can grow when its texts need more room.
 */
export const CHAT_HEADER_MIN_HEIGHT = 52
export const CHAT_HEADER_GLYPH_STROKE = iconStroke.medium

interface ChatIdentityHeaderProps {
  showBack?: boolean
  accessory?: ReactNode
  /**
   * Without a mark its box is left out too, so the texts begin at the start of the identity area.
   */
  mark?: ReactNode
  title: string
  /**
   * A string is wrapped in `ChatIdentitySubtitle`; any other node is drawn as it is and has to
   * bring its own style and line limit.
   */
  subtitle?: ReactNode
  identityLabel?: string
  identityHint?: string
  /** False while nothing but leaving makes sense yet. */
  controlsReady?: boolean
  onBack: () => void
  onOpenSettings?: () => void
  /** Without it a touch on the name opens the settings. */
  onOpenIdentity?: () => void
  settingsLabel?: string
  settingsIcon?: LucideIcon
  /**
   * With the prefix "chat" the parts get "chat.header", "chat.back", "chat.identity" and
   * "chat.settings"; `settingsTestID` replaces the last one.
   */
  testIDPrefix: string
  settingsTestID?: string
}

/**
 * Builds a press handler and runs nothing itself. The action is called without arguments, so the
 * press event does not reach the caller's callback.
 */
const withoutKeyboard = (action: () => void) => () => {
  Keyboard.dismiss()
  action()
}

/** Whom the user talks to. */
export function ChatIdentityHeader(props: ChatIdentityHeaderProps) {
  const { controlsReady = true, mark, onOpenSettings, showBack = true, subtitle, testIDPrefix: prefix, title } = props
  // The capital letter is needed: JSX takes a tag that begins in lower case for a built-in
  // element, not for a component held in a variable.
  const { settingsIcon: SettingsIcon = SlidersHorizontal } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // `onOpenIdentity` goes before the settings. With neither, `open` is undefined: the area then
  // has the role "header" instead of "button", no hint and no press handler.
  const open = props.onOpenIdentity ?? onOpenSettings
  return (
    <View style={styles.header} testID={`${prefix}.header`}>
      {showBack ? (
        <NativeChromeBackButton
          label={t('shared.back')}
          onPress={withoutKeyboard(props.onBack)}
          testID={`${prefix}.back`}
        />
      ) : null}
      <Touchable
        accessibilityHint={open && props.identityHint}
        accessibilityLabel={props.identityLabel}
        accessibilityRole={open ? 'button' : 'header'}
        disabled={!controlsReady}
        disabledStyle={null}
        onPress={open && withoutKeyboard(open)}
        style={styles.identity}
        testID={`${prefix}.identity`}
      >
        {mark ? <View style={styles.mark}>{mark}</View> : null}
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          {typeof subtitle === 'string' ? <ChatIdentitySubtitle>{subtitle}</ChatIdentitySubtitle> : subtitle}
        </View>
      </Touchable>
      <View style={[styles.actions, onOpenSettings && styles.settingsLast]}>
        {props.accessory}
        {onOpenSettings ? (
          <HomeHeaderGlassButton
            accessibilityLabel={props.settingsLabel ?? ''}
            disabled={!controlsReady}
            onPress={withoutKeyboard(onOpenSettings)}
            testID={props.settingsTestID ?? `${prefix}.settings`}
          >
            <SettingsIcon size={iconSize.lg} strokeWidth={CHAT_HEADER_GLYPH_STROKE} color={colors.textPrimary} />
          </HomeHeaderGlassButton>
        ) : null}
      </View>
    </View>
  )
}

export function ChatIdentitySubtitle({ children }: { children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return (
    <Text numberOfLines={1} style={styles.subtitle}>
      {children}
    </Text>
  )
}

/**
 * `onPress` is used as given, so a caller that wants the keyboard dismissed has to wrap it, as the
 * header does.
 */
export function NativeChromeBackButton(props: { label: string; onPress: () => void; testID?: string }) {
  const { colors } = useTheme()
  return (
    <View style={backAtMargin}>
      <HomeHeaderGlassButton accessibilityLabel={props.label} onPress={props.onPress} testID={props.testID}>
        <Chevron direction="left" size={iconSize.action} color={colors.textPrimary} />
      </HomeHeaderGlassButton>
    </View>
  )
}

/** The arrow's tip, not its touch target, stands at the header's margin. */
const backAtMargin = { marginLeft: -15 }

/**
 * `identity` takes the width that is left, and a long title is cut to one line instead of pushing
 * the actions out. `settingsLast` moves the actions outward by half of what the touch target is
 * wider than the glyph, so that the glyph ends at the margin: a glyph of 24 in a target of 44
 * would give (24 - 44) / 2 = -10.
 */
const createStyles = (colors: Palette) =>
  ({
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      minHeight: CHAT_HEADER_MIN_HEIGHT,
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
    },
    identity: {
      flex: 1,
      minWidth: 0,
      minHeight: 44,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm + 2,
    },
    actions: { flexDirection: 'row', alignItems: 'center' },
    settingsLast: { marginRight: (iconSize.lg - navigationChrome.target) / 2 },
    mark: { width: CHAT_HEADER_MARK_SIZE, height: CHAT_HEADER_MARK_SIZE },
    texts: { flexShrink: 1, minWidth: 0 },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    subtitle: { ...textStyles.caption, flexShrink: 1, color: colors.textTertiary },
  }) as const

/*
 * Lays out the actions for a file path in a wrapping row: a button that copies the path, then
 * whatever buttons the caller passes as children, and a line below telling how the copying went.
 * The button component is exported so that those children look and behave like the copy button.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { useCopyText } from '../bubble/message-copy'
import type { PayloadBodyLayout } from '../view-layouts'

interface PayloadPathActionsProps {
  /**
   * An empty or blank string leaves out the copy button; callers use that to offer other actions
   * without the path.
   */
  path: string
  layout: PayloadBodyLayout
  children?: ReactNode
}

/** What can be done with the place of a file. */
export function PayloadPathActions({ path, layout, children }: PayloadPathActionsProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [state, copy] = useCopyText(path)
  const hasPath = path.trim() !== ''
  // This return has to stay below the hooks, which must run in each render whether or not anything
  // is drawn.
  if (!hasPath && !children) return null
  // The line below the row reports on copying alone. While copying runs there is no line, only the
  // spinner in the button; 'copied' and 'failed' bring it up, and it is announced politely to
  // screen readers.
  return (
    <View style={{ gap: spacing.xs }} testID="message.payloadPathActions">
      <View style={[styles.row, { gap: layout.actionGap }]}>
        {hasPath ? (
          <PayloadActionButton
            accessibilityLabel={t('message.renderer.copyRemoteFilePath')}
            busy={state === 'copying'}
            label={t('message.renderer.copyPath')}
            layout={layout}
            onPress={copy}
            testID="message.copyFilePathButton"
          />
        ) : null}
        {children}
      </View>
      {state === 'copied' || state === 'failed' ? (
        <Text aria-live="polite" style={styles.status} testID="message.copyFilePathStatus">
          {t(`message.renderer.${state === 'copied' ? 'copiedPath' : 'copyPathFailed'}`)}
        </Text>
      ) : null}
    </View>
  )
}

interface PayloadActionButtonProps {
  accessibilityLabel?: string
  /**
   * Blocks presses as `disabled` does, but also replaces the label with a spinner.
   */
  busy?: boolean
  disabled?: boolean
  label: string
  layout: PayloadBodyLayout
  onPress: () => void
  testID?: string
}

export function PayloadActionButton(props: PayloadActionButtonProps) {
  // The spoken label falls back to the visible one, so the button still has a name while the
  // spinner stands in place of its text.
  const { accessibilityLabel, busy = false, disabled = false, label, layout, onPress, testID } = props
  const styles = useThemedStyles(createStyles)
  // `disabledStyle` separates the two reasons for blocking. A disabled button passes undefined,
  // which leaves the look to Touchable; one that is merely busy passes null, so that no style of
  // its own is added. The hit slop adds 2 above and below: a button 40 high reacts over 44.
  return (
    <Touchable
      accessibilityLabel={accessibilityLabel ?? label}
      accessibilityState={{ busy }}
      disabled={disabled || busy}
      disabledStyle={disabled ? undefined : null}
      hitSlop={{ top: 2, bottom: 2 }}
      onPress={onPress}
      style={[styles.button, { minHeight: layout.actionButtonMinHeight, minWidth: layout.actionButtonMinWidth }]}
      testID={testID}
    >
      {busy ? <Spinner /> : <Text style={styles.label}>{label}</Text>}
    </Touchable>
  )
}

/**
 * Both components above share these styles. Minimum sizes and the gap between buttons are not set
 * here, since they come from the layout.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', flexWrap: 'wrap' },
    button: {
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    status: { ...textStyles.caption, color: colors.textSecondary },
  }) as const

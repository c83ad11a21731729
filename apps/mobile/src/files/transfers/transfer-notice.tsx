/*
 * Shows a spinner, a label and a cancel button in one centred row. It keeps no state: the caller
 * decides when the row is there and what giving up does.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

/** A file is on its way, and can be given up. */
export function FileTransferBusyNotice(props: { label: string; onCancel: () => void; testID?: string }) {
  const { label, onCancel, testID } = props
  const { colors } = useTheme()
  const { t } = useTranslation()
  // The button's test id derives from the row's, so "x" gives "x.cancel"; without one, the button
  // gets none either.
  const cancel = { label: t('files.browser.cancel'), onPress: onCancel, testID: testID && `${testID}.cancel` }
  return (
    <View
      style={{ flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.sm }}
      testID={testID}
    >
      <Spinner color={colors.textTertiary} />
      <Text style={{ ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary }}>{label}</Text>
      <MainWindowActionButton action={cancel} density="compact" />
    </View>
  )
}

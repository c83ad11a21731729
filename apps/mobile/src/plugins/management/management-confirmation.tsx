/*
 * Shows the open consent question of a plugin operation in a sheet and passes the user's yes or no
 * on. The consent hook decides which question is open and whether the sheet is visible, the
 * presentation function turns it into text, and both buttons and closing the sheet lead to the
 * same answer function. While the computer is busy or out of reach, none of these sends anything.
 */
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { pluginConsentPresentation } from './consent-presentation'
import { usePluginConsent } from './use-plugin-consent'
import type { PluginManagement } from './use-plugin-management'

/**
 * The state and the controller come from the management hook's result, so the sheet and the screen
 * around it work on the same operation.
 */
interface ConfirmationProps extends PluginManagement {
  /**
   * When false, both buttons are disabled and closing is refused. The consent hook gets it too.
   */
  active: boolean
  /**
   * Heads the lines under the title, so the user sees which computer the plugin would get its
   * rights on.
   */
  deviceName: string
}

/** Asks whether a plugin may have what it wants. Whoever turns away has not agreed. */
export function PluginManagementConfirmation({ state, controller, active, deviceName }: ConfirmationProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { consent, visible, answer } = usePluginConsent({ state, controller, active })
  // Shared by the reject button and by closing the sheet, which makes dismissal a refusal and not
  // a postponement.
  const reject = () => answer(false)
  // The two comparisons treat a missing state differently: without a state, `busy` is undefined
  // and doesn't block, but `online` is not true and does. The sheet thus stays locked until a
  // state says that the computer is online.
  const disabled = !active || state?.busy === true || state?.online !== true
  // Stays empty without a consent, which is why the fields are read with `?.` below.
  const shown = consent && pluginConsentPresentation(consent, t)
  // The order here is the order on screen. Entries may be undefined and are filtered out when
  // rendered: a question that is not about an update has no version step, so at most four lines
  // remain.
  const lines = shown ? [deviceName, shown.identity, shown.trust, shown.origin, shown.version] : []
  return (
    <CompanionSheet
      visible={visible}
      title={t('plugins.notice.title.confirmation')}
      // The question stays as long as no answer can reach the computer.
      onClose={() => (disabled ? false : reject())}
      footer={
        <View style={styles.actions}>
          <MainWindowActionButton
            grow
            action={{
              label: t('plugins.management.reject'),
              disabled,
              onPress: reject,
              testID: 'plugins.management.reject',
            }}
          />
          <MainWindowActionButton
            grow
            action={{
              ...{ label: t('plugins.management.allow'), tone: 'primary', disabled, busy: state?.busy },
              ...{ onPress: () => answer(true), testID: 'plugins.management.allow' },
            }}
          />
        </View>
      }
      testID="plugins.managementConfirmation"
    >
      <View style={styles.content}>
        <Text style={styles.title}>{shown?.title}</Text>
        <View>
          {lines.filter(Boolean).map((line) => (
            <Text key={line} style={styles.line}>
              {line}
            </Text>
          ))}
        </View>
        {shown?.permissions.map(({ title, detail }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list belongs to one question and never changes
          <View key={at} style={styles.permission}>
            <Text style={styles.permissionTitle}>{title}</Text>
            {detail ? <Text style={styles.line}>{detail}</Text> : null}
          </View>
        ))}
        {[shown?.unchanged, shown?.oauth].filter(Boolean).map((line) => (
          <Text key={line} style={styles.line}>
            {line}
          </Text>
        ))}
      </View>
    </CompanionSheet>
  )
}

/**
 * `as const` keeps values such as 'row' as literals; widened to string they would no longer fit
 * the style types.
 */
const createStyles = (colors: Palette) =>
  ({
    content: { gap: spacing.lg, paddingTop: spacing.lg },
    title: { ...textStyles.subtitle, fontWeight: fontWeight.medium, color: colors.textPrimary },
    line: { ...textStyles.footnote, color: colors.textSecondary },
    permission: {
      gap: spacing.xs,
      paddingTop: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    permissionTitle: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    actions: { flexDirection: 'row', gap: spacing.md },
  }) as const

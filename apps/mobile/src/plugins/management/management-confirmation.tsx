import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { SheetModal } from '@/ui/sheets/sheet-modal'
import { Text } from '@/ui/text/text'
import { pluginConsentPresentation } from './consent-presentation'
import { usePluginConsent } from './use-plugin-consent'
import type { PluginManagement } from './use-plugin-management'

interface ConfirmationProps extends PluginManagement {
  active: boolean
  deviceName: string
}

/** Asks whether a plugin may have what it wants. Whoever turns away has not agreed. */
export function PluginManagementConfirmation({ state, controller, active, deviceName }: ConfirmationProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { height } = useWindowDimensions()
  const { bottom } = useSafeAreaInsets()
  const { consent, visible, answer } = usePluginConsent({ state, controller, active })
  const reject = () => answer(false)
  const disabled = !active || state?.busy === true || state?.online !== true
  const shown = consent && pluginConsentPresentation(consent, t)
  const lines = shown ? [deviceName, shown.identity, shown.trust, shown.origin, shown.version] : []
  return (
    <SheetModal
      visible={visible}
      onRequestClose={reject}
      onBackdropPress={reject}
      backdropTestID="plugins.managementBackdrop"
    >
      <View
        accessibilityViewIsModal
        style={[styles.sheet, { maxHeight: height * 0.85, paddingBottom: bottom + spacing.lg }]}
        testID="plugins.managementConfirmation"
      >
        <ScrollView contentContainerStyle={styles.content} style={styles.scroll}>
          <Text accessibilityRole="header" style={styles.heading}>
            {t('plugins.notice.title.confirmation')}
          </Text>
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
        </ScrollView>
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
      </View>
    </SheetModal>
  )
}

const createStyles = (colors: Palette) =>
  ({
    sheet: {
      gap: spacing.lg,
      paddingTop: spacing.xl,
      borderRadius: radius.container,
      backgroundColor: colors.sheetSurface,
    },
    scroll: { flexShrink: 1, flexGrow: 0 },
    content: { gap: spacing.lg, paddingHorizontal: 20 },
    heading: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    title: { ...textStyles.subtitle, fontWeight: fontWeight.medium, color: colors.textPrimary },
    line: { ...textStyles.footnote, color: colors.textSecondary },
    permission: {
      gap: spacing.xs,
      paddingTop: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    permissionTitle: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    actions: { flexDirection: 'row', gap: spacing.md, paddingHorizontal: 20 },
  }) as const

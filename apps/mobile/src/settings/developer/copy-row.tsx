/*
 * Shows a settings value under its label, with a copy button when the row has a `copyValue`. The
 * row doesn't touch the clipboard: a press hands it to the owner, which does the copying and
 * reports back through `copied`.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import type { MobileSettingsRow } from '../overview/settings-overview'

/**
 * `value` is what is read and `copyValue` what is passed on, so the two may differ.
 */
interface CopyRowProps {
  row: MobileSettingsRow
  /** It was copied a moment ago. */
  copied?: boolean
  onCopy?: (row: MobileSettingsRow) => void
}

/** A value to read or to pass on. */
export function CopyRow({ row, copied = false, onCopy }: CopyRowProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.row} testID={`settings.row.${row.id}`}>
      <View style={styles.texts}>
        <Text style={styles.label}>{row.label}</Text>
        <Text selectable numberOfLines={2} style={styles.value}>
          {row.value}
        </Text>
      </View>
      {row.copyValue ? (
        <MainWindowActionButton
          density="compact"
          action={{
            label: t(copied ? 'settings.copyRow.done' : 'settings.copyRow.action'),
            accessibilityLabel: t('settings.copyRow.accessibility', { label: row.label }),
            // The whole row is handed over, so one handler can serve a list and tell the rows
            // apart by id.
            onPress: () => onCopy?.(row),
            testID: `settings.copy.${row.id}`,
          }}
        />
      ) : null}
    </View>
  )
}

/**
 * The height is a minimum, so a value of two lines can make the row taller. `minWidth: 0` lets
 * long text shrink instead of pushing the button out.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      minHeight: 52,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
    },
    texts: { flex: 1, minWidth: 0 },
    label: { ...textStyles.footnote, color: colors.textSecondary },
    value: { ...textStyles.body, color: colors.textPrimary },
  }) as const

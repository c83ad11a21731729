/*
 * Offers organisation names as a scrolling menu and hands the picked one back through onSelect. It
 * keeps no state: the text of the field comes in as value, and the row that equals it is both
 * coloured and announced as selected.
 */
import { ScrollView, StyleSheet } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface HistoryProps {
  /** The organisations signed in to on this phone, the last one first. */
  entries: readonly string[]
  value: string
  /**
   * Gets the entry in its own spelling, not in the lower-case form used for comparing.
   */
  onSelect: (entry: string) => void
}

export function LoginSsoOrgHistoryList({ entries, value, onSelect }: HistoryProps) {
  const styles = useThemedStyles(createStyles)
  // Case and outer spaces do not count: " Aurora " becomes "aurora" and selects the entry
  // "Aurora". The entries are only lower-cased, so they are expected without outer spaces.
  const typed = value.trim().toLowerCase()
  // Taps persist so that a row reacts at once while the keyboard is open, instead of the first tap
  // only closing it. The lower-case key requires entries that differ in more than case.
  return (
    <ScrollView
      accessibilityRole="menu"
      keyboardShouldPersistTaps="always"
      showsVerticalScrollIndicator={false}
      style={styles.list}
      testID="login.ssoOrgHistoryList"
    >
      {entries.map((entry, index) => (
        <Touchable
          key={entry.toLowerCase()}
          accessibilityRole="menuitem"
          accessibilityState={{ selected: entry.toLowerCase() === typed }}
          onPress={() => onSelect(entry)}
          testID={`login.ssoOrgHistoryOption.${index}`}
          pressedStyle={styles.selected}
          style={[styles.row, entry.toLowerCase() === typed && styles.selected]}
        >
          <Text numberOfLines={1} style={styles.entry}>
            {entry}
          </Text>
        </Touchable>
      ))}
    </ScrollView>
  )
}

/**
 * Without flexGrow 0 the ScrollView would take up spare height. At most 200 high with rows of at
 * least 44, it shows about four rows and scrolls the rest.
 */
const createStyles = ({ login }: Palette) =>
  ({
    list: {
      flexGrow: 0,
      maxHeight: 200,
      padding: spacing.xs,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: login.controlBorder,
      backgroundColor: login.panelBg,
    },
    row: { minHeight: 44, justifyContent: 'center', paddingHorizontal: spacing.md, borderRadius: radius.control },
    selected: { backgroundColor: login.actionControlBg },
    entry: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: login.controlText },
  }) as const

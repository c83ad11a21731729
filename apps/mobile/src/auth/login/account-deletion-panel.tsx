/*
 * Shows a title and a body for the state of an account deletion, with a button to dismiss them
 * when the caller offers one. `deletionTexts` picks the pair of texts and `longDate` writes the
 * day for the pending case. The panel keeps no state of its own: hiding it after a dismissal is up
 * to the parent.
 */
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { getAuthLocale } from '../login-language'
import { loginText } from '../login-texts'
import type { AccountDeletionStatus } from '../service/auth-schemas'

function deletionTexts(status: AccountDeletionStatus): { title: string; body: string } {
  switch (status.status) {
    case 'pending': {
      // The date goes in through a function, because `replace` would give a `$` in a plain
      // replacement string a special meaning.
      const copy = loginText('accountDeletionPendingCopy')
      return {
        title: loginText('accountDeletionPendingTitle'),
        body: copy.replace('{date}', () => longDate(status.deleteAfter)),
      }
    }
    case 'processing':
      return { title: loginText('accountDeletionProcessingTitle'), body: loginText('accountDeletionProcessingCopy') }
    // Every status other than the two above reads as completed, so a newly added one needs its own
    // case.
    default:
      return { title: loginText('accountDeletionCompletedTitle'), body: loginText('accountDeletionCompletedCopy') }
  }
}

function longDate(text: string | null | undefined): string {
  if (!text) return ''
  const date = new Date(text)
  // A date that cannot be read is shown just as it came, rather than as "Invalid Date".
  if (Number.isNaN(date.getTime())) return text
  // Uses the device's time zone, so the same moment may fall on different days on two phones. The
  // locale is one of the two that `getAuthLocale` gives.
  return date.toLocaleDateString(getAuthLocale(), { year: 'numeric', month: 'long', day: 'numeric' })
}

/** Says how a deletion that was asked for stands. */
export function AccountDeletionStatusPanel({
  status,
  onDismiss,
}: {
  status: AccountDeletionStatus
  /**
   * Without it the panel has no button.
   */
  onDismiss?: () => void
}) {
  const styles = useThemedStyles(createStyles)
  const { title, body } = deletionTexts(status)
  return (
    <View style={styles.panel} testID="login.accountDeletionStatus">
      <Text style={styles.title}>{title}</Text>
      <Text style={styles.body}>{body}</Text>
      {onDismiss ? (
        <Touchable onPress={onDismiss} testID="login.accountDeletionDismissButton" style={styles.dismiss}>
          <Text style={styles.dismissLabel}>{loginText('accountDeletionDismiss')}</Text>
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * Takes the palette as an argument so that the colours follow the theme. `as const` at the end
 * keeps values such as `flex-start` as literal types, which a style needs.
 */
const createStyles = ({ login }: Palette) =>
  ({
    panel: {
      gap: spacing.xs,
      padding: spacing.lg,
      marginBottom: spacing.sm,
      borderRadius: radius.control,
      backgroundColor: login.actionControlBg,
    },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: login.titleText },
    // As tall as a finger needs, without the air around it.
    dismiss: { minHeight: 44, marginBottom: -spacing.md, alignSelf: 'flex-start', justifyContent: 'center' },
    dismissLabel: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: login.linkText },
    body: { ...textStyles.footnote, color: login.controlText },
  }) as const

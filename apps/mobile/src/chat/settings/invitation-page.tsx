/*
 * Shows one invitation with a note on its validity, the link as selectable text, and buttons to
 * copy or revoke it. Copying is done here and reported in the button's own label. Revoking is left
 * to the parent, which also tells through busy when it is under way.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { clipboard } from '@/platform/device/clipboard'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { ContextSheetFooterButton, ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import type { ChatInvitation } from '../client/group-operations'
import { useSheetTexts } from './settings-pages'

interface InvitationPageProps {
  invitation: ChatInvitation
  busy: boolean
  revoke(): void
}

/** A link by which others join, to pass on or to take back. */
export function InvitationPage({ invitation, busy, revoke }: InvitationPageProps) {
  const styles = useThemedStyles(createStyles)
  const { language } = useTranslation()
  const k = useSheetTexts()
  // The states are text keys themselves, so the button's label is looked up directly from them.
  const [copyState, setCopyState] = useState<'copy' | 'copied' | 'copyFailed'>('copy')
  const { link, expiresAt, reusable } = invitation
  // Appears only in the text for single-use links; a reusable link shows no date even if it has
  // one.
  const until = expiresAt
    ? new Date(expiresAt).toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' })
    : ''
  // Both outcomes are handled, so a failing clipboard leaves no unhandled rejection behind the
  // voided call. The label keeps the last outcome until the next press, as nothing resets it to
  // 'copy'.
  const copy = () =>
    clipboard.setText(link).then(
      () => setCopyState('copied'),
      () => setCopyState('copyFailed'),
    )
  return (
    <View style={{ gap: spacing.md, paddingTop: spacing.md }}>
      <Text style={styles.note}>
        {`${k('inviteLinkNote')} ${reusable ? k('reusableLink') : k('singleUseUntil', { date: until })}`}
      </Text>
      <Text selectable style={styles.link} testID="botGroup.settings.inviteLink">
        {link}
      </Text>
      <ContextSheetFooterButton
        label={k(copyState)}
        onPress={() => void copy()}
        testID="botGroup.settings.copyInvite"
      />
      <ContextSheetGroup>
        <ContextSheetRow
          destructive
          busy={busy}
          label={k('revokeLink')}
          onPress={revoke}
          testID="botGroup.settings.revokeInvite"
        />
      </ContextSheetGroup>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    note: { ...textStyles.footnote, color: colors.textSecondary },
    link: {
      ...textStyles.bodySmall,
      padding: spacing.md,
      overflow: 'hidden',
      borderRadius: radius.control,
      color: colors.textPrimary,
      backgroundColor: colors.surfaceChip,
    },
  }) as const

/*
 * Shows the command or tool an agent asks to use and sends the user's answer to the computer. Both
 * buttons run the same function, which locks them, waits for the computer to take the decision and
 * then withdraws the request from the local session store. If that fails, the card stays with an
 * error and can be answered again.
 */
import { CircleHelp } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import type { PendingInteraction } from 'tamber-shared/records'
import { awaitComputer } from '@/device-link/provider/await-computer'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/action-button'
import { ErrorNotice } from '@/ui/error-notice'
import { Text } from '@/ui/text'
import { remoteSessionStore } from '../store/remote-session-store'

/**
 * The deviceId chooses the connection over which the answer travels, the sessionId the
 * conversation from which the request is withdrawn.
 */
interface PermissionCardProps {
  deviceId: string
  sessionId: string
  interaction: PendingInteraction
}

/** Asks whether the agent may do what it wants to do next. */
export function PermissionCard({ deviceId, sessionId, interaction }: PermissionCardProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const transport = useMobileTamberTransport(deviceId)
  // Holds which answer is under way: that button shows as busy, while any value but null disables
  // both, so that allow and deny can't be sent together.
  const [busy, setBusy] = useState<'allow' | 'deny' | null>(null)
  const [failed, setFailed] = useState(false)
  const { request } = interaction
  // The cast only names the two fields and leaves them unknown, so each is checked to be a string
  // before it is used. toolInput wins over input when both are there.
  const input = (request.toolInput ?? request.input) as { command?: unknown; description?: unknown } | undefined
  // A request whose command is missing or not a string shows its tool name instead. With toolName
  // 'Edit' and no command, the box reads Edit.
  const command = typeof input?.command === 'string' ? input.command : String(request.toolName ?? '')

  const decide = async (behavior: 'allow' | 'deny') => {
    setBusy(behavior)
    setFailed(false)
    try {
      // The request leaves the store only after the computer has taken the answer. The other order
      // would remove the card even when the decision never arrived. The revision goes along with
      // the id, to name the exact state of the request that was answered.
      await awaitComputer(() => transport.resolveInteraction(request.requestId, { kind: 'permission', behavior }))
      remoteSessionStore.withdrawInteraction(sessionId, request.requestId, request.revision)
    } catch {
      // Only a failure unlocks the buttons here; after success busy stays set, so a card still on
      // screen can't send a second answer. The notice remains until the next attempt clears it.
      setFailed(true)
      setBusy(null)
    }
  }
  return (
    <View style={styles.card} testID="interaction.permission">
      <View style={styles.status}>
        <CircleHelp size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.statusAwaiting} />
        <Text style={styles.waiting}>{t('interaction.panel.waitingForYou')}</Text>
        <Text style={styles.kind}>{t('interaction.kinds.permission.label')}</Text>
      </View>
      <Text accessibilityRole="header" style={styles.title}>
        {t('interaction.permission.commandTitle')}
      </Text>
      {typeof input?.description === 'string' ? <Text style={styles.detail}>{input.description}</Text> : null}
      <View style={styles.command}>
        <Text selectable style={styles.commandText}>
          {command}
        </Text>
      </View>
      {failed ? <ErrorNotice message={t('interaction.panel.decisionNotAccepted')} /> : null}
      <View style={styles.actions}>
        <MainWindowActionButton
          grow
          action={{
            label: t('interaction.permission.deny'),
            busy: busy === 'deny',
            disabled: busy !== null,
            // The promise can be dropped, because decide catches its own failures.
            onPress: () => void decide('deny'),
            testID: 'interaction.deny',
          }}
        />
        <MainWindowActionButton
          grow
          action={{
            label: t('interaction.permission.allowOnce'),
            tone: 'primary',
            busy: busy === 'allow',
            disabled: busy !== null,
            // Sends just the behavior for this one request id; no lasting rule is passed along.
            onPress: () => void decide('allow'),
            testID: 'interaction.allow',
          }}
        />
      </View>
    </View>
  )
}

/**
 * The command box has no fixed height, and its text no line limit, so the card grows with a long
 * command instead of cutting it short.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      gap: spacing.sm,
      marginHorizontal: spacing.lg,
      marginBottom: spacing.sm,
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
      boxShadow: '0 8px 24px rgba(0,0,0,0.08)',
    },
    status: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    waiting: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.statusAwaiting },
    kind: { ...textStyles.footnote, color: colors.textSecondary },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    command: {
      padding: spacing.md,
      borderRadius: radius.control,
      borderWidth: 1,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
    },
    commandText: { ...textStyles.bodySmall, fontFamily: monoFont, color: colors.textPrimary },
    actions: { flexDirection: 'row', gap: spacing.sm, marginTop: spacing.xs },
  }) as const

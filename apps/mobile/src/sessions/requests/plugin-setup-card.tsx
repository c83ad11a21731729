/*
 * Shows the state of a plugin's setup: its steps in groups, the progress, and the ways to move it
 * forward from the phone. Everything drawn is derived from the request, so progress shows only
 * when a new request comes in. What the phone may do depends on `deviceId`: with a computer of the
 * user's own there are native actions and a way to its remote desktop, while for a shared one the
 * card only informs. `PluginSetupMessageContent` wraps the same card for use in the conversation,
 * without a device and therefore without those buttons.
 */
import { useMemo } from 'react'
import { Image, useWindowDimensions, View } from 'react-native'
import type { InteractionRequest, PendingInteraction } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { readName } from '@/lib/read-record'
import { mobilePluginSetupActions } from '@/plugins/setup/native-actions'
import { PluginSetupNativeActions } from '@/plugins/setup/plugin-setup-native-actions'
import { radius, spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { Text } from '@/ui/text/text'
import { buildRemotePluginSetupPresentation } from '../conversation/requests/plugin-setup-presentation'
import { CardHeading } from './card-heading'
import { CompanionLookContext } from './companion-look'
import { InteractionActions } from './interaction-actions'
import { PluginSetupStepRow } from './plugin-setup-step-row'
import { useRequestStyles } from './request-styles'
import { ResolveButton } from './resolve-button'
import { buildInteractionTouchLayout, type InteractionTouchLayout } from './touch-layout'

interface PluginSetupCardProps {
  item: PendingInteraction
  busy: boolean
  /**
   * Without it the card has no cancel button.
   */
  cancel?: { label: string; accessibilityLabel: string; onPress: () => void }
  /** The computer that takes the phone's help. */
  deviceId?: string
  /**
   * Passed on to the cancel button; the rest of the card doesn't use it.
   */
  requestId: string | null
  touchLayout: InteractionTouchLayout
}

/** What a plugin needs before it can run, and how far that is. */
export function PluginSetupCard({ item, busy, cancel, deviceId, requestId, touchLayout }: PluginSetupCardProps) {
  const styles = useRequestStyles()
  const { t } = useTranslation()
  const push = useGuardedPush()
  const setup = useMemo(() => buildRemotePluginSetupPresentation(item.request), [item.request])
  // A missing `deviceId` doesn't make a guest. This matters below, where a guest has no native
  // steps but a card without a device keeps them.
  const isGuest = deviceId !== undefined && isSharedTaskPeer(deviceId)
  // Undefined for a guest and for a card without a device. Both the native actions and the remote
  // desktop button hang on it, so neither is drawn then.
  const helper = isGuest ? undefined : deviceId
  // A card in the conversation has no buttons for them; those stand in the panel below.
  const native = isGuest ? [] : mobilePluginSetupActions(item.request).map(({ stepId }) => stepId)
  // `terminal` means there is nothing left to do here: the intro, the progress, the closing note
  // and the remote desktop button go away, and the native actions are disabled. The steps and the
  // cancel button don't depend on it.
  const { terminal, iconDataUrl, intro, groups, satisfiedCount, stepCount } = setup
  return (
    <View style={[styles.card, { gap: touchLayout.cardGap }]} testID="interaction.pluginSetup.card">
      <View style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}>
        {iconDataUrl ? (
          <Image
            aria-hidden
            source={{ uri: iconDataUrl }}
            style={{ width: 32, height: 32, borderRadius: radius.micro }}
            testID="interaction.pluginSetup.icon"
          />
        ) : null}
        <View style={{ flex: 1 }}>
          <CardHeading
            title={setup.wispName ?? t('interaction.kinds.plugin_setup.title')}
            kind={t(
              terminal || native.length > 0
                ? 'interaction.kinds.plugin_setup.label'
                : 'interaction.panel.desktopOnlyKind',
            )}
            trailing={
              stepCount > 0 && !terminal ? (
                <Text style={styles.kind} testID="interaction.pluginSetup.progress">
                  {t('interaction.pluginSetup.progress', { satisfied: satisfiedCount, total: stepCount })}
                </Text>
              ) : null
            }
          />
        </View>
      </View>
      {intro && !terminal ? (
        <Text numberOfLines={3} style={styles.detail}>
          {intro}
        </Text>
      ) : null}
      {groups.map(({ id, anyOf, steps }) => (
        <View key={id} style={{ gap: spacing.xs }}>
          {anyOf ? <Text style={styles.kind}>{t('interaction.pluginSetup.chooseOne')}</Text> : null}
          {steps.map((step) => (
            <PluginSetupStepRow key={step.id} isDoneHere={native.includes(step.id)} step={step} terminal={terminal} />
          ))}
        </View>
      ))}
      {helper ? (
        <PluginSetupNativeActions request={item.request} deviceId={helper} disabled={busy || terminal} />
      ) : null}
      {terminal || native.length > 0 ? null : (
        <Text style={styles.detail}>{t('interaction.pluginSetup.completeOnDesktop')}</Text>
      )}
      {helper && !terminal ? (
        <MainWindowActionButton
          action={{
            ...{ label: t('remoteDesktop.title'), disabled: busy, testID: 'interaction.pluginSetup.remoteDesktop' },
            // Opens the remote desktop of the same computer that the native actions work with, so
            // the user can finish there what the phone can't do.
            onPress: () => push({ pathname: '/devices/desktop/[deviceId]', params: { deviceId: helper } }),
          }}
        />
      ) : null}
      {cancel ? (
        <InteractionActions>
          <ResolveButton
            {...cancel}
            busy={busy}
            requestId={requestId}
            testID="interaction.pluginSetup.cancelButton"
            touchStyle={{ minHeight: touchLayout.actionButtonMinHeight }}
            variant="secondary"
          />
        </InteractionActions>
      ) : null}
    </View>
  )
}

interface PluginSetupMessageContentProps {
  request: InteractionRequest
  busy: boolean
  /**
   * Leaving it out leaves out the cancel button, as `cancel` is then undefined.
   */
  onCancel?: () => void
}

/**
 * Kept outside the component so that the context value is the same object on each render; a new
 * one each time would make all readers of the context render again. It asks for the companion look
 * without anybody's name or avatar.
 */
const IN_A_MESSAGE = { companion: true, identity: null, hangsFromAvatar: false }

/** The same card as a part of the conversation. */
export function PluginSetupMessageContent({ request, busy, onCancel }: PluginSetupMessageContentProps) {
  const { t } = useTranslation()
  const { width } = useWindowDimensions()
  // The card reads nothing of an item but its request, so this small wrapper is enough. It stays
  // the same object as long as the request does.
  const item = useMemo(() => ({ request }), [request])
  // No `deviceId` is passed, so the steps a phone can do lose their desktop hint here although
  // their buttons stand elsewhere. The touch layout is built for one action, the cancel button.
  return (
    <CompanionLookContext value={IN_A_MESSAGE}>
      <PluginSetupCard
        item={item}
        busy={busy}
        requestId={readName(request.requestId)}
        touchLayout={buildInteractionTouchLayout({ screenWidth: width, actionCount: 1 })}
        cancel={
          onCancel && {
            label: t('interaction.panel.cancelRequest'),
            accessibilityLabel: t('interaction.panel.cancelRequestAccessibility'),
            onPress: onCancel,
          }
        }
      />
    </CompanionLookContext>
  )
}

/*
 * Shows a permission request and turns the user's choice into a decision for `onDecision`. The
 * request is first made into a presentation, and that together with the armed flag into the card
 * state, which sets the title, the risk warning and whether "always allow" is offered. A tool call
 * shows its evidence, while a step on the web shows a link and other button texts. Allowing a
 * high-risk request once takes two presses, and `armedDecision` remembers the first. The card
 * doesn't close itself; it reports the decision and leaves the rest to its host.
 */
import { useContext, useMemo, useState } from 'react'
import { View } from 'react-native'
import type { PendingInteraction } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { asRecord, readText } from '@/lib/read-record'
import { openUrl } from '@/platform/device/links'
import { useTheme } from '@/theme/theme-provider'
import { Text } from '@/ui/text/text'
import {
  buildPermissionDecision,
  sessionScopedPermissionSuggestions,
} from '../conversation/requests/interaction-decisions'
import { buildMobilePermissionCardState } from '../conversation/requests/pending-cards'
import { readRequestId } from '../conversation/requests/pending-interaction'
import { buildPermissionReviewPresentation } from '../conversation/requests/permission-presentation'
import { CardHeading } from './card-heading'
import { CompanionLookContext } from './companion-look'
import { InteractionActions } from './interaction-actions'
import { PermissionEvidence } from './permission-evidence'
import { useRequestStyles } from './request-styles'
import { ResolveButton } from './resolve-button'
import type { InteractionTouchLayout } from './touch-layout'

interface PermissionCardProps {
  item: PendingInteraction
  busy: boolean
  /**
   * Takes what `buildPermissionDecision` returns, for deny as well as for both ways to allow.
   */
  onDecision: (decision: object) => void
  /**
   * Hears only about a web address that could not be opened, with the text already made readable.
   */
  onError: (text: string) => void
  touchLayout: InteractionTouchLayout
}

/** Asks whether the agent may do what it wants to do next. */
export function PermissionCard({ item, busy, onDecision, onError, touchLayout }: PermissionCardProps) {
  const { request } = item
  const styles = useRequestStyles()
  const { t, language } = useTranslation()
  const { companion, identity, hangsFromAvatar } = useContext(CompanionLookContext)
  // `null` until a high-risk request has had its first press on "allow once". Once armed, the
  // button asks for confirmation and the code box gets a warning border.
  const [armedDecision, arm] = useState<'allow-once' | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: its texts follow the language
  const presentation = useMemo(() => buildPermissionReviewPresentation(request), [request, language])
  // Worked out again on each render, because the armed flag is one of its inputs and changes
  // without a new request.
  const state = buildMobilePermissionCardState({ armedDecision, presentation })
  // Such a request asks the user to finish something on a web page, so the card shows the address
  // from `input.url` in place of the evidence.
  const isStepOnWeb = request.toolName === 'mcp_url'
  // An input that is no record becomes an empty one, so the reads below find no field instead of
  // failing.
  const input = asRecord(request.input) ?? {}
  // The asker's name is put in the heading only in the companion look, with a known identity, and
  // when the card doesn't hang from the avatar. The heading then becomes a sentence with the name,
  // and the usual title moves to the smaller `kind` text.
  const askedBy = companion && identity && !hangsFromAvatar ? identity.name : null

  // For a high-risk request the first press only arms and sends nothing; the second finds
  // `armedDecision` set and sends the decision. Other requests are sent at the first press.
  const allowOnce = () => {
    if (state.isHighRisk && armedDecision === null) arm('allow-once')
    else onDecision(buildPermissionDecision('allow'))
  }
  // Sends an allow together with the session-scoped part of the request's suggestions, so the
  // permission updates come from the request and not from this card.
  const allowAlways = () => {
    const permissionUpdates = sessionScopedPermissionSuggestions(request.suggestions)
    onDecision(buildPermissionDecision('allow', { permissionUpdates }))
  }
  // Picks the key by the kind of request: `text('deny', 'mcpCancel')` reads
  // `interaction.permission.deny` for a tool and `interaction.permission.mcpCancel` for a web
  // step. Both names must exist in the translations.
  const text = (name: string, onWeb: string) => t(`interaction.permission.${isStepOnWeb ? onWeb : name}`)
  // Shared by the three buttons. In the companion look `touchStyle` is `false`, so the minimum
  // sizes of the touch layout don't apply there.
  const button = {
    busy,
    requestId: readRequestId(item),
    touchStyle: !companion && {
      minHeight: touchLayout.actionButtonMinHeight,
      minWidth: touchLayout.actionButtonMinWidth,
    },
  }
  return (
    <View style={[styles.card, { gap: touchLayout.cardGap }]} testID="interaction.permission.card">
      <CardHeading
        title={askedBy ? t('interaction.companion.permissionRequest', { name: askedBy }) : state.title}
        kind={askedBy ? state.title : undefined}
        avatar={hangsFromAvatar ? undefined : identity?.avatar}
        testID="interaction.permission.requester"
      />
      {isStepOnWeb ? (
        <>
          {presentation.description ? <Text style={styles.detail}>{presentation.description}</Text> : null}
          <WebAddress url={readText(input.url)} onError={onError} />
        </>
      ) : (
        <PermissionEvidence
          input={input}
          armed={armedDecision !== null}
          presentation={presentation}
          riskWarningText={state.riskWarningText}
          touchLayout={touchLayout}
        />
      )}
      <InteractionActions>
        <ResolveButton
          {...button}
          variant="secondary"
          label={text('deny', 'mcpCancel')}
          accessibilityLabel={text('denyAccessibility', 'mcpCancel')}
          onPress={() => onDecision(buildPermissionDecision('deny', { reason: 'User denied' }))}
          testID="interaction.permission.denyButton"
        />
        {state.canShowAlwaysAllow ? (
          <ResolveButton
            {...button}
            variant="secondary"
            label={t('interaction.permission.alwaysAllow')}
            accessibilityLabel={t('interaction.permission.alwaysAllowAccessibility')}
            onPress={allowAlways}
            testID="interaction.permission.alwaysAllowButton"
          />
        ) : null}
        <ResolveButton
          {...button}
          variant="primary"
          label={text('allowOnce', 'mcpComplete')}
          confirmLabel={t('interaction.permission.allowOnceConfirm')}
          armed={armedDecision !== null}
          accessibilityLabel={text('allowOnceAccessibility', 'mcpComplete')}
          onPress={allowOnce}
          testID="interaction.permission.allowOnceButton"
        />
      </InteractionActions>
    </View>
  )
}

/** Where the user completes the step. Only web pages open; an agent must not start other apps this way. */
function WebAddress({ url, onError }: { url: string | null; onError: (text: string) => void }) {
  const { colors } = useTheme()
  const styles = useRequestStyles()
  if (!url || !/^https?:\/\//i.test(url)) return null
  return (
    <Text
      accessibilityRole="link"
      onPress={() => void openUrl(url).catch((failure: unknown) => onError(humanizeRemoteError(failure)))}
      style={[styles.detail, { color: colors.cta, textDecorationLine: 'underline' }]}
      testID="interaction.permission.link"
    >
      {url}
    </Text>
  )
}

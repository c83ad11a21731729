/*
 * Shows the form for one setup step and carries it out over the plugin channel. `submit` starts a
 * channel run, hands its session and checks to the authorization routine, and supplies the
 * callbacks that ask the user before a page opens. Closing the form unmounts it, which retires the
 * run: its next `assertCurrent` throws, and the failure then passes without an alert. Typed input
 * is emptied on failure, and a copied code is cleared at the end of a run and on unmount.
 */
import { useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { useTranslation } from '@/i18n/use-translation'
import { errorMessage } from '@/lib/coded-error'
import { showAlert } from '@/platform/device/alerts'
import { appState } from '@/platform/device/app-state'
import { openBrowserPage } from '@/platform/device/browser-page'
import { useTheme } from '@/theme/theme-provider'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ModalCard } from '@/ui/sheets/modal-card'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { createCopiedCodeClipboard } from '../authorization/copied-code-clipboard'
import { receiveMobilePluginOauthLoopback } from '../authorization/loopback-receiver'
import { runMobilePluginAuthorization } from '../authorization/plugin-authorization'
import { usePluginFormStyles } from '../plugin-form-styles'
import { pluginOauthPlatformCrypto } from '../sealed-session/platform-crypto'
import { usePluginChannel } from '../sealed-session/use-plugin-channel'
import type { PluginSetupNativeAction } from './native-actions'

export interface PluginSetupNativeFormProps {
  initialAction: PluginSetupNativeAction
  requestRevision: number
  requestIdentity: string
  deviceId: string
  disabled: boolean
  onClosed: () => void
}
interface ShownAuthorization {
  host: string
  userCode?: string
}

const unavailable = () => new Error('OAUTH_BRIDGE_UNAVAILABLE')

/** By the code of the failure: the title and what the user can do. */
const FAILURES: Record<string, [title: string, hint: string]> = {
  PLUGIN_AUTHORIZATION_IDENTITY_CHANGED: ['identityChanged', 'identityChangedHint'],
  PLUGIN_AUTHORIZATION_COMPUTER_CALLBACK: ['computerAuthorization', 'computerAuthorizationHint'],
  PLUGIN_OAUTH_CALLBACK_UNSUPPORTED: ['computerAuthorization', 'computerAuthorizationHint'],
  PLUGIN_OAUTH_UPDATE_REQUIRED: ['actionFailed', 'oauthUpdateRequired'],
}

/** Does one step of a plugin's setup. What is typed lives in this form alone, and leaves it sealed. */
export default function PluginSetupNativeForm(props: PluginSetupNativeFormProps) {
  const { initialAction: step, deviceId, disabled, onClosed } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  const channel = usePluginChannel(deviceId)
  const [secret, setSecret] = useState('')
  const [host, setHost] = useState('')
  const [busy, setBusy] = useState(false)
  const [shown, setShown] = useState<ShownAuthorization | null>(null)
  // The function is passed uncalled, so React creates one clipboard for the life of the form;
  // `copy` and `clear` then work on the same one.
  const [copiedCode] = useState(createCopiedCodeClipboard)
  // A ref, because `busy` changes with the next render: two taps before that would both see false
  // and start two runs.
  const isRunning = useRef(false)
  useEffect(() => () => void copiedCode.clear(), [copiedCode])
  // This empties the visible fields. A running `submit` still holds the values of the render it
  // started from, so clearing early doesn't take its input away.
  const clearInput = () => {
    setSecret('')
    setHost('')
  }

  /** The user sees where a page leads before it opens. */
  const confirmPage = (url: string, userCode?: string) =>
    new Promise<boolean>((resolve) =>
      showAlert({
        title: t('plugins.connectAccount'),
        message: [new URL(url).host, userCode].filter(Boolean).join('\n'),
        buttons: [
          { label: t('plugins.cancel'), style: 'cancel', onPress: () => resolve(false) },
          { label: t('plugins.open'), onPress: () => resolve(true) },
        ],
      }),
    )

  const submit = async () => {
    if (isRunning.current || disabled) return
    isRunning.current = true
    setBusy(true)
    try {
      const { action, wispId, kind } = step
      // A sign-in sends the user to the browser, where the connection may drop, so its run may go
      // on with a new one. Secrets and connections stay bound to the connection they began on.
      await channel.run(
        { wispId, action, outlivesConnection: kind === 'oauth' },
        async ({ session, assertCurrent, pause }) => {
          await runMobilePluginAuthorization({
            ...{ crypto: pluginOauthPlatformCrypto, action, kind, invoke: session.request, assertCurrent, pause },
            ...{ home: EDITION_MANIFEST.authApiBaseUrl, clearInput },
            ...(kind === 'secret' && { secretPresentation: step.secret, inputSecret: secret }),
            ...(kind === 'connection' && {
              ...{ connectionPresentation: step.connection, inputConnection: { host, token: secret } },
            }),
            isForeground: () => appState.get() === 'active',
            async receiveLoopback(request, expiresAt, signal) {
              assertCurrent()
              const agreed = await confirmPage(request.url)
              // The alert can stand for any length of time, and the user may have left the form
              // meanwhile. Without a second check, a receiver would start for a run that nobody
              // waits for.
              assertCurrent()
              // The expiry is tested after the answer, because the time spent in the alert counts
              // too. At exactly `expiresAt` it is already too late.
              if (!agreed || Date.now() >= expiresAt) throw new Error('PLUGIN_OAUTH_CLOSED')
              return receiveMobilePluginOauthLoopback(request, expiresAt, assertCurrent, signal)
            },
            async showAuthorization(url, userCode, expiresAt) {
              assertCurrent()
              if (Date.now() >= expiresAt) throw unavailable()
              // Set before the question, so that the host and code are in the form when the user
              // comes back from the browser to read or copy them.
              setShown({ host: new URL(url).host, userCode })
              const agreed = await confirmPage(url, userCode)
              assertCurrent()
              // A refusal ends this callback with an error, so the browser isn't opened and the
              // authorization routine learns of it.
              if (!agreed) throw unavailable()
              await openBrowserPage(url)
              assertCurrent()
            },
          })
          // The work may end after the run was retired. Throwing here keeps `onClosed` from
          // closing a form that was opened for something else by then.
          assertCurrent()
        },
      )
      onClosed()
    } catch (error) {
      // Comes before the `isWanted` test, so typed secrets go on every failure, including those
      // that aren't reported.
      clearInput()
      // Cancel, unmount or a change of account ends the run by an error as well; an alert about it
      // would reach a user who has moved on.
      if (!channel.isWanted()) return
      // A message without an entry in the table gets the general title and a hint to check the
      // authorization.
      const [title, hint] = FAILURES[errorMessage(error)] ?? ['actionFailed', 'authorizationCheckHint']
      showAlert({ title: t(`plugins.${title}`), message: t(`plugins.${hint}`) })
    } finally {
      void copiedCode.clear()
      // Released even when the channel isn't wanted any more; the state setters below are for a
      // form that is still there.
      isRunning.current = false
      if (channel.isWanted()) {
        setBusy(false)
        setShown(null)
      }
    }
  }

  // A sign-in has no presentation of its own, so it shows no description.
  const about = step.kind === 'secret' ? step.secret : step.kind === 'connection' ? step.connection : null
  const field = { editable: !busy, placeholderTextColor: colors.textPlaceholder, style: styles.input }
  const plain = { autoCapitalize: 'none', autoCorrect: false, spellCheck: false, autoComplete: 'off' } as const
  const tokenLabel = step.kind === 'secret' ? step.secret.fieldLabel : t('plugins.connectionToken')
  // Trimming serves this test alone; the text is handed on as typed. A connection with token `abc`
  // and a host of two spaces can't be sent, while a secret needs no host.
  const canSend = step.kind === 'oauth' || (secret.trim() !== '' && (step.kind === 'secret' || host.trim() !== ''))
  return (
    <ModalCard
      visible
      onRequestClose={onClosed}
      style={styles.card}
      testID="plugins.setup.form"
      backdropTestID="plugins.setup.backdrop"
    >
      <Text accessibilityRole="header" style={styles.title}>
        {step.title}
      </Text>
      {about?.description ? <Text style={styles.text}>{about.description}</Text> : null}
      {step.kind === 'connection' ? (
        <TextInput
          {...field}
          {...plain}
          accessibilityLabel={t('plugins.connectionHost')}
          keyboardType="url"
          onChangeText={setHost}
          placeholder={t('plugins.connectionHost')}
          testID="plugins.setup.host"
          value={host}
        />
      ) : null}
      {step.kind !== 'oauth' ? (
        <TextInput
          {...field}
          {...plain}
          secureTextEntry
          accessibilityLabel={tokenLabel}
          maxLength={step.kind === 'secret' ? step.secret.maxLength : undefined}
          onChangeText={setSecret}
          placeholder={tokenLabel}
          testID="plugins.setup.secret"
          value={secret}
        />
      ) : null}
      {step.kind === 'secret' && step.secret.fieldDescription ? (
        <Text style={styles.hint}>{step.secret.fieldDescription}</Text>
      ) : null}
      {shown ? (
        <View style={styles.code}>
          <Text style={styles.hint}>{shown.host}</Text>
          {shown.userCode ? (
            <>
              <Text selectable style={styles.codeText} testID="plugins.setup.userCode">
                {shown.userCode}
              </Text>
              <MainWindowActionButton
                density="compact"
                action={{
                  label: t('plugins.copyCode'),
                  // The button shows within a check of `userCode`, but the callback runs later and
                  // loses that narrowing, hence the fallback. A failed copy is ignored, as the
                  // code can still be selected by hand.
                  onPress: () => void copiedCode.copy(shown.userCode ?? '').catch(() => undefined),
                }}
              />
            </>
          ) : null}
        </View>
      ) : null}
      <Text style={styles.hint}>{t(step.kind === 'oauth' ? 'plugins.signInHint' : 'plugins.sealedHint')}</Text>
      <View style={styles.actions}>
        <MainWindowActionButton
          grow
          action={{ label: t('plugins.cancel'), onPress: onClosed, testID: 'plugins.setup.cancel' }}
        />
        <MainWindowActionButton
          grow
          action={{
            ...{ label: t(step.kind === 'oauth' ? 'plugins.signIn' : 'plugins.send'), tone: 'primary', busy },
            ...{ disabled: disabled || busy || !canSend, onPress: () => void submit(), testID: 'plugins.setup.submit' },
          }}
        />
      </View>
    </ModalCard>
  )
}

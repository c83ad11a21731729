/*
 * Gives a settings page one function that runs a whole OAuth sign-in for one plugin instance. The
 * channel hook supplies a session, and the authorization run drives it through the callbacks given
 * here. Both ways of showing a page, with a loopback receiver or in the browser alone, pass
 * through the same question first, so a refusal ends either of them with the same error.
 */
import { useCallback } from 'react'
import type { PluginOauthAction } from 'tamber-shared/plugin-channel/records'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { useTranslation } from '@/i18n/use-translation'
import { CodedError } from '@/lib/coded-error'
import { appState } from '@/platform/device/app-state'
import { openBrowserPage } from '@/platform/device/browser-page'
import { receiveMobilePluginOauthLoopback } from '../../authorization/loopback-receiver'
import { runMobilePluginAuthorization } from '../../authorization/plugin-authorization'
import { pluginOauthPlatformCrypto } from '../../sealed-session/platform-crypto'
import { usePluginChannel } from '../../sealed-session/use-plugin-channel'
import type { PluginQuestion } from '../bridge/use-questions'

/** Signs in where a plugin's settings page wants an account. The user sees where a page leads before it opens. */
export function useSettingsSignIn(
  deviceId: string,
  instanceId: string,
  ask: (question: PluginQuestion) => Promise<boolean>,
): (action: PluginOauthAction) => Promise<void> {
  const { t } = useTranslation()
  const channel = usePluginChannel(deviceId)
  return useCallback(
    (action) =>
      channel.run(
        { wispId: instanceId, action, outlivesConnection: true },
        async ({ session, assertCurrent, pause }) => {
          const confirmPage = async (url: string, expiresAt: number, userCode?: string) => {
            // Checked on both sides of the question: the user may take long to answer, and a run
            // that has ended must neither ask nor go on to open a page.
            assertCurrent()
            // Only the host is shown, never the path or query. With the code `AB-12` the body has
            // two lines, without one just the host.
            const body = [new URL(url).host, userCode].filter(Boolean).join('\n')
            const agreed = await ask({
              title: t('plugins.connectAccount'),
              body,
              confirmText: t('plugins.open'),
              expiresAt,
            })
            assertCurrent()
            // Thrown rather than returned, so that the callers below never reach the step that
            // opens the page.
            if (!agreed) throw new CodedError('PLUGIN_SETTINGS_AUTHORIZATION_CANCELLED')
          }
          await runMobilePluginAuthorization({
            ...{
              crypto: pluginOauthPlatformCrypto,
              action,
              kind: 'oauth',
              invoke: session.request,
              assertCurrent,
              pause,
            },
            ...{ home: EDITION_MANIFEST.authApiBaseUrl, clearInput: () => undefined },
            isForeground: () => appState.get() === 'active',
            async receiveLoopback(request, expiresAt, signal) {
              await confirmPage(request.url, expiresAt)
              return receiveMobilePluginOauthLoopback(request, expiresAt, assertCurrent, signal)
            },
            async showAuthorization(url, userCode, expiresAt) {
              await confirmPage(url, expiresAt, userCode)
              await openBrowserPage(url)
              // The run may have ended while the page was being opened.
              assertCurrent()
            },
          })
        },
      ),
    [channel, instanceId, ask, t],
  )
}

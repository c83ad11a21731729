/*
 * Shows a plugin's settings page inside the app and connects it to the computer the plugin runs
 * on. A run object, made once per visit, opens the document, serves its files and receives the
 * page's messages; its callbacks lead to the device link, the sign-in session, the questions and
 * the folder picker. Replies go back to the page through its ref. The run's state decides what is
 * drawn: a placeholder, the page, or a notice with a retry. A retry or another identity starts a
 * wholly new visit.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { PLUGIN_OAUTH_CHANNEL } from 'tamber-shared/plugin-channel/records'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { openBrowserPage } from '@/platform/device/browser-page'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { PageOfFiles, type PageOfFilesHandle } from '@/ui/page-of-files/page-of-files'
import { openMobilePluginOauthSession } from '../../sealed-session/plugin-oauth-session'
import { bridgePrelude, bridgeTheme } from '../bridge/bridge-prelude'
import { useQuestions } from '../bridge/use-questions'
import { PageNotice } from '../pages/page-notice'
import type { FolderRequest } from '../pages/page-run'
import { PluginDirectoryPicker } from '../requests/directory-picker'
import type { PluginSettingsIdentity } from './settings-client'
import { SettingsFailureNotice } from './settings-failure-notice'
import { type SettingsNotice, settingsNoticeOf } from './settings-failures'
import { readSettingsLink } from './settings-link'
import { PluginSettingsRun } from './settings-run'
import { useSettingsSignIn } from './use-settings-sign-in'

interface CardProps {
  identity: PluginSettingsIdentity
  active: boolean
}

/** A plugin's own settings. What is typed there stays while the user fetches something from another app. */
export function PluginSettingsCard({ identity, active }: CardProps) {
  const [attempt, setAttempt] = useState(0)
  const retry = () => setAttempt((count) => count + 1)
  // The key compares the identity by content, so a new object with equal fields keeps the page and
  // what was typed in it. A raised attempt changes the key, which unmounts the visit and closes
  // its run.
  return <OneVisit key={JSON.stringify([identity, attempt])} identity={identity} active={active} onRetry={retry} />
}

interface Folder {
  request: FolderRequest
  settle: (path: string | null) => void
}

function OneVisit({ identity, active, onRetry }: CardProps & { onRetry: () => void }) {
  const { t } = useTranslation()
  const theme = useTheme()
  const { deviceId: phoneId } = useAuth()
  const { invoke, getConnectionState, getPresenceAvailability } = useDeviceLinkOperations()
  const { deviceId, instanceId } = identity
  const isForeground = useStore(appState) === 'active'
  const page = useRef<PageOfFilesHandle>(null)
  const { ask, askForPage, card } = useQuestions()
  const signIn = useSettingsSignIn(deviceId, instanceId, ask)
  const [folder, setFolder] = useState<Folder | null>(null)
  const [notice, setNotice] = useState<SettingsNotice | null>(null)
  const [word, setWord] = useState<string | null>(null)
  const [isLoaded, setLoaded] = useState(false)
  // Carries the message of a failed sign-in from onAuthorize to the onError call that reports it.
  const signInFailure = useRef<string | null>(null)
  // The run is made once and its callbacks would keep the values of the first render. They read
  // this ref instead, which is refreshed on each render.
  const latest = useRef({ signIn, t, phoneId })
  latest.current = { signIn, t, phoneId }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the component has a key of the identity
  const run = useMemo(() => {
    // The account is fixed when the run is made. Once another one is current, each request that
    // passes through these options is refused before it is sent.
    const owner = getMobileAuthOwner()
    const assertIdentityCurrent = () => {
      if (!isMobileAuthOwnerCurrent(owner)) throw new CodedError('PLUGIN_SETTINGS_CLOSED')
    }
    const options = { preSend: assertIdentityCurrent }
    return new PluginSettingsRun({
      ...{ identity, assertCurrent: assertIdentityCurrent },
      connection() {
        const { status, connectionEpoch } = getConnectionState(deviceId)
        // Only an explicit false counts as absent, so a computer whose presence is not known still
        // passes if its status is online.
        const isThere = status === 'online' && getPresenceAvailability(deviceId) !== false
        // Null also while the app is not in front, even if the link itself is up.
        return isThere && appState.get() === 'active' ? connectionEpoch : null
      },
      invokeTarget: (channel, args) => invoke(deviceId, channel, args, options),
      openSession(action) {
        const peer = latest.current.phoneId
        if (!peer) throw new CodedError('PLUGIN_SETTINGS_CLOSED')
        return openMobilePluginOauthSession({
          ...{ deviceId, peer, owner, wispId: instanceId, action, assertCurrent: assertIdentityCurrent },
          invoke: (request) => invoke(deviceId, PLUGIN_OAUTH_CHANNEL, [request], options),
        })
      },
      post: (message) => page.current?.post(JSON.stringify(message)),
      onNotice: setWord,
      onError(code, outcome, replied) {
        // A link that cannot be opened gets a passing word, and no lasting notice above the page.
        if (code === 'PLUGIN_SETTINGS_LINK_UNAVAILABLE')
          return setWord(latest.current.t('plugins.settingsLinkUnavailable'))
        // The stored sign-in message is used for one notice and then cleared, so that a later,
        // unrelated error is not explained by it.
        const told = settingsNoticeOf(code, outcome, replied, signInFailure.current)
        signInFailure.current = null
        if (told) setNotice(told)
      },
      onConfirm: ask,
      // The run waits on this promise while the picker is shown. Settling removes the picker first
      // and then hands over the path, or null if none was chosen.
      onDirectory: (request) =>
        new Promise((resolve) =>
          setFolder({
            request,
            settle(path) {
              setFolder(null)
              resolve(path)
            },
          }),
        ),
      async onAuthorize(action) {
        // A new attempt takes away the notice and the message left by the one before.
        setNotice(null)
        signInFailure.current = null
        try {
          await latest.current.signIn(action)
        } catch (error) {
          signInFailure.current = errorMessage(error)
          // Thrown on after it is noted, because the run has to learn that the sign-in failed.
          throw error
        }
      },
    })
  }, [])
  // Once the run has ended the notice offers a retry, and the placeholder goes away even if the
  // page was never shown.
  const { document, height, hasEnded } = useStore(run.state)

  // Effects run in the order they are written, so on mount the run is opened before it is told
  // whether it is shown.
  useEffect(() => {
    void run.open()
    return () => run.close()
  }, [run])
  useEffect(() => run.setShown(active && isForeground), [run, active, isForeground])
  // Before there is a page the ref is empty and nothing is posted. The page then gets its theme
  // from the prelude.
  useEffect(() => page.current?.post(JSON.stringify({ kind: 'theme', theme: bridgeTheme(theme) })), [theme])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the theme is told to the page
  const prelude = useMemo(
    () =>
      document
        ? bridgePrelude({
            kind: 'settings',
            pageId: document.pageId,
            pluginId: document.pluginId,
            theme: bridgeTheme(theme),
          })
        : '',
    [document],
  )

  const followLink = useCallback(
    async (link: string) => {
      // A link that arrives while the run is covered is dropped, so a second tap does not put
      // another question on top of the first.
      if (run.isCovered) return
      await run.cover(async () => {
        // A link that cannot be read, or that leads to the computer, ends with a word to the user.
        // For others the question shows just the host, and the full address is opened only after a
        // yes.
        const target = readSettingsLink(link)
        if (!target) return setWord(t('plugins.settingsLinkUnavailable'))
        if (target.isComputer) return setWord(t('plugins.settingsComputerLink'))
        const agreed = await askForPage({
          title: t('plugins.externalTitle'),
          body: target.url.host,
          confirmText: t('plugins.open'),
        })
        if (agreed) await openBrowserPage(target.url.href)
      })
    },
    [run, askForPage, t],
  )
  return (
    <View style={{ gap: spacing.md }} testID="plugins.settings">
      {notice ? <SettingsFailureNotice notice={notice} onRetry={hasEnded ? onRetry : undefined} /> : null}
      {document ? (
        <PageOfFiles
          ref={page}
          entry={document.entry}
          aliases={[`zephyn-wisp://${document.manifestId}/`]}
          prelude={prelude}
          readFile={run.file}
          onMessage={(text) => run.receive(text)}
          onOpenLink={(url) => void followLink(url)}
          onShown={() => setLoaded(true)}
          // As wide as the screen: the page has margins of its own.
          style={{ height, marginHorizontal: -spacing.lg }}
          title={document.name}
          testID="plugins.settings.page"
        />
      ) : null}
      {!isLoaded && !hasEnded ? <RemoteListSyncingPlaceholder label={t('plugins.opening')} /> : null}
      {word ? <PageNotice text={word} onGone={() => setWord(null)} /> : null}
      {card}
      {folder ? (
        <PluginDirectoryPicker
          key={folder.request.id}
          request={folder.request}
          deviceId={deviceId}
          onAnswer={async (path) => folder.settle(path)}
        />
      ) : null}
    </View>
  )
}

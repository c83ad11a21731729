/*
 * Shows one page of a plugin and ties it to a PluginPageRun, which holds the page's state. The
 * outer component gives each page and each retry its own key; the inner one makes the run, opens
 * it in an effect and ends it on unmount. Text from the page goes to run.receive, and the run
 * posts JSON back through the page's handle. The run's state decides which notice, question or
 * picker stands over the page, and the user's answers return to the run.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { showAlert } from '@/platform/device/alerts'
import { appState } from '@/platform/device/app-state'
import { openUrl } from '@/platform/device/links'
import { useTheme } from '@/theme/theme-provider'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { PageOfFiles, type PageOfFilesHandle } from '@/ui/page-of-files/page-of-files'
import { PluginNotice } from '../../management/plugin-notice'
import { invokePlugin } from '../../plugin-calls'
import { createPluginDrafts } from '../../plugin-drafts'
import { bridgePrelude, bridgeTheme } from '../bridge/bridge-prelude'
import { QuestionCard, useQuestions } from '../bridge/use-questions'
import { PluginDirectoryPicker } from '../requests/directory-picker'
import { PluginModelPicker } from '../requests/model-picker'
import { PluginNativeIntent } from '../requests/native-intent'
import { PageNotice } from './page-notice'
import { PluginPageRun } from './page-run'

interface PluginPageProps {
  deviceId: string
  pluginId: string
  surface: string
  shown: boolean
  /** Takes the page's own way back; null when it is at its beginning. */
  registerBack?: (handler: (() => void) | null) => void
  onTitle?: (title: string) => void
  onTask?: (sessionId: string) => void
  onLoaded?: () => void
}

/** A page that a plugin has made for phones. It reaches its computer, and nothing else, by this component. */
export function PluginPage(props: PluginPageProps) {
  const { deviceId, pluginId, surface } = props
  // Part of the key below: a retry from 0 to 1 unmounts the failed page, which ends its run, and
  // mounts another with a new run.
  const [attempt, setAttempt] = useState(0)
  const retry = () => setAttempt((count) => count + 1)
  // Written as JSON so that the parts can't run together: plain joining would give 'ab' and 'c'
  // the same key as 'a' and 'bc'.
  return <OnePage key={JSON.stringify([deviceId, pluginId, surface, attempt])} {...props} onRetry={retry} />
}

function OnePage(props: PluginPageProps & { onRetry: () => void }) {
  const { deviceId, pluginId, surface, shown } = props
  const { t } = useTranslation()
  const theme = useTheme()
  const { invoke } = useDeviceLinkOperations()
  const page = useRef<PageOfFilesHandle>(null)
  // The run outlives many renders, so it reads the callbacks from here at the moment of use. As
  // dependencies of the run, new functions from the parent would make a new run at each render.
  const latest = useRef(props)
  latest.current = props
  const { askForPage, card } = useQuestions()
  const [isLoaded, setLoaded] = useState(false)
  const isForeground = useStore(appState) === 'active'

  // Follows a link only after the user agrees; a refusal ends it without a message. A session goes
  // to onTask, a url to openUrl, whose failure becomes an alert.
  const askToFollow = async (link: { url: string } | { sessionId: string }) => {
    if ('sessionId' in link) {
      const agreed = await askForPage({ title: t('plugins.openTask'), confirmText: t('plugins.open') })
      if (agreed) latest.current.onTask?.(link.sessionId)
      return
    }
    const agreed = await askForPage({
      title: t('plugins.externalTitle'),
      body: link.url,
      confirmText: t('plugins.open'),
    })
    if (agreed) await openUrl(link.url).catch(() => showAlert({ title: t('plugins.actionFailed') }))
  }
  const follow = useRef(askToFollow)
  follow.current = askToFollow

  const run = useMemo(() => {
    // Taken once, when the run is made. Later checks ask about this owner, so a run begun under
    // one account isn't taken for the next one's.
    const owner = getMobileAuthOwner()
    const isOwnerCurrent = () => isMobileAuthOwnerCurrent(owner)
    const assertOpen = () => {
      if (!isOwnerCurrent()) throw new Error('PLUGIN_PAGE_CLOSED')
    }
    return new PluginPageRun({
      ...{ surface, isOwnerCurrent },
      call(actionId, input, preSend) {
        const guarded: DeviceInvoke = (device, channel, args) => invoke(device, channel, args, { preSend })
        return invokePlugin(guarded, deviceId, pluginId, actionId, input)
      },
      drafts: createPluginDrafts([owner.accountKey, deviceId, pluginId, surface], assertOpen),
      // With no page mounted the handle is null, and the message is dropped rather than kept for
      // later.
      post: (message) => page.current?.post(JSON.stringify(message)),
      onBack: (handler) => latest.current.registerBack?.(handler),
      onTitle: (title) => latest.current.onTitle?.(title),
      onLink: (link) => void follow.current(link),
    })
  }, [deviceId, pluginId, surface, invoke])
  const state = useStore(run.state)
  const { document } = state

  // Effects run in the order they stand, so on mount the run is opened before it hears whether it
  // is shown and in the foreground. The cleanup also clears the back handler, or the parent could
  // keep one that belongs to an ended run.
  useEffect(() => {
    void run.open()
    return () => {
      run.end()
      latest.current.registerBack?.(null)
    }
  }, [run])
  useEffect(() => run.setShown(shown), [run, shown])
  useEffect(() => run.setForeground(isForeground), [run, isForeground])
  // Without a mounted page this does nothing; the prelude built when the document arrives carries
  // the theme of that render.
  useEffect(() => page.current?.post(JSON.stringify({ type: 'theme', theme: bridgeTheme(theme) })), [theme])

  // What the page began with stays: another program would begin it anew.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the theme is told to the page
  const prelude = useMemo(
    () =>
      document
        ? bridgePrelude({
            kind: 'page',
            pageId: document.pageId,
            pluginId: document.pluginId,
            theme: bridgeTheme(theme),
          })
        : '',
    [document],
  )
  // At most one of confirmation, directory, model request and intent is on screen, in that order:
  // with both a confirmation and a directory set, the picker waits unmounted. Keys by request id
  // give the next request a fresh picker. The card for links stands apart from this chain.
  return (
    <View style={{ flex: 1 }} testID="plugins.page">
      {state.failed ? (
        <View style={{ padding: 16 }}>
          <PluginNotice
            icon="warning"
            title={t('plugins.pageFailed')}
            testID="plugins.page.failed"
            actions={[{ label: t('plugins.retry'), onPress: props.onRetry, testID: 'plugins.page.retry' }]}
          />
        </View>
      ) : null}
      {document ? (
        <PageOfFiles
          ref={page}
          entry={document.entry}
          aliases={[`zephyn-wisp://${document.pluginId}/`]}
          prelude={prelude}
          readFile={run.file}
          onMessage={(text) => run.receive(text)}
          onOpenLink={(url) => run.openLink(url)}
          onShown={() => {
            setLoaded(true)
            latest.current.onLoaded?.()
          }}
          onError={() => run.receive(JSON.stringify({ pageId: document.pageId, type: 'resource-error' }))}
          style={{ flex: 1 }}
          testID="plugins.page.content"
        />
      ) : null}
      {!isLoaded && !state.failed ? (
        <View pointerEvents="none" style={[StyleSheet.absoluteFill, { justifyContent: 'center' }]}>
          <RemoteListSyncingPlaceholder label={t('plugins.opening')} />
        </View>
      ) : null}
      {state.notice ? <PageNotice text={state.notice} onGone={() => run.forgetNotice()} /> : null}
      {card}
      {state.confirmation ? (
        <QuestionCard {...state.confirmation} busy={state.isAnswering} onAnswer={(yes) => void run.answer(yes)} />
      ) : state.directory ? (
        <PluginDirectoryPicker
          key={state.directory.id}
          request={state.directory}
          deviceId={deviceId}
          onAnswer={(path) => run.answerDirectory(path)}
        />
      ) : state.modelRequest ? (
        <PluginModelPicker
          key={state.modelRequest.requestId}
          deviceId={deviceId}
          onAnswer={(route) => run.answerModelRequest(route)}
        />
      ) : state.intent ? (
        <PluginNativeIntent
          key={state.intent.id}
          intent={state.intent}
          deviceId={deviceId}
          onClose={() => void run.closeIntent()}
          read={run.readForIntent}
        />
      ) : null}
    </View>
  )
}

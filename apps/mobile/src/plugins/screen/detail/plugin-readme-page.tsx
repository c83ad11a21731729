/*
 * Loads a plugin's readme through the device link and shows it as markdown with its pictures. One
 * effect does the reading and moves a single state from loading to failed or to a result; the
 * render then picks the view from that state. Changing the plugin, the device or the language, or
 * pressing retry, starts the effect again.
 */
import { useEffect, useMemo, useReducer, useState } from 'react'
import { View } from 'react-native'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { MarkdownFileReader } from '@/sessions/conversation-view/markdown/markdown-file-reader'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { loadPluginReadme, type PluginReadme, pluginReadmeImageSources } from './plugin-readme'

/**
 * A result whose readme is null is a successful read of a plugin without one, which is not the
 * same as failed.
 */
type State = 'loading' | 'failed' | { readme: PluginReadme | null }

/** What a plugin's makers have written about it. */
export function PluginReadmePage({ deviceId, pluginId }: { deviceId: string; pluginId: string }) {
  const { t, language } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const [state, setState] = useState<State>('loading')
  // The count itself means nothing; raising it reruns the effect below.
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew
  useEffect(() => {
    // An answer is dropped if a newer read has begun, if the page has gone, or if the signed-in
    // owner has changed since the request.
    const owner = getMobileAuthOwner()
    let isLatest = true
    const show = (next: State) => isLatest && isMobileAuthOwnerCurrent(owner) && setState(next)
    setState('loading')
    loadPluginReadme(invoke, deviceId, pluginId, language).then(
      (readme) => show({ readme }),
      () => show('failed'),
    )
    return () => {
      isLatest = false
    }
  }, [invoke, deviceId, pluginId, language, attempt])

  const readme = typeof state === 'object' ? state.readme : null
  // Memoised because building the map parses the whole markdown.
  const sources = useMemo(() => (readme ? pluginReadmeImageSources(readme) : undefined), [readme])
  if (readme)
    return (
      <View style={{ flex: 1 }} testID="plugins.readme.content">
        <MarkdownFileReader markdown={readme.markdown} imageSources={sources} />
      </View>
    )
  const centred = { flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.md } as const
  if (state === 'loading')
    return (
      <View style={centred} testID="plugins.readme.loading">
        <RemoteListSyncingPlaceholder />
      </View>
    )
  // Only loading has returned by now besides a found readme, so what is left is failed or null.
  // Retry is offered for a failure alone, as a missing readme is a valid answer.
  const hasFailed = state === 'failed'
  return (
    <View style={centred} testID={`plugins.readme.${hasFailed ? 'failed' : 'ready'}`}>
      <MainWindowEmptyState
        centered
        title={t(`plugins.detail.${hasFailed ? 'readmeLoadFailed' : 'readmeUnavailable'}`)}
      />
      {hasFailed ? (
        <MainWindowActionButton
          action={{ label: t('plugins.detail.action.retry'), onPress: retry, testID: 'plugins.readme.retry' }}
        />
      ) : null}
    </View>
  )
}

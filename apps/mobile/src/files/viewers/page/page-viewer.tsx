/*
 * Shows a web page in an embedded view and answers its requests with the file itself or with files
 * beside it. A cover hides the view until it reports that it is shown; a failure replaces it with
 * a notice. Links lead out of the app only after the reader agrees.
 */
import { useCallback, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { allowWebsiteNavigation } from '@/lib/website-address'
import { showAlert } from '@/platform/device/alerts'
import { openUrl } from '@/platform/device/links'
import { useTheme } from '@/theme/theme-provider'
import { PageOfFiles } from '@/ui/page-of-files/page-of-files'
import { useRetryOnceBack } from '../use-retry-once-back'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'

/** A web page of the computer, with the files beside it. */
export function PageViewer({ file, isActive }: ViewerProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const [state, setState] = useState<'loading' | 'shown' | 'failed'>('loading')
  // Serves as the key of the view, so each retry gets a new one that loads from the start.
  const [attempt, setAttempt] = useState(0)
  const openLink = (url: string) => {
    // Addresses that the website check turns down are dropped without a word.
    if (!allowWebsiteNavigation(url)) return
    // The whole address is the message, so the reader sees where the link leads before opening it.
    showAlert({
      ...{ title: t('files.preview.openLinkTitle'), message: url },
      buttons: [
        { label: t('message.lightbox.cancel'), style: 'cancel' },
        { label: t('files.preview.openLink'), onPress: () => void openUrl(url) },
      ],
    })
  }
  const retry = useCallback(() => {
    setState('loading')
    setAttempt((count) => count + 1)
  }, [])
  // Takes the same retry as the button, so both reset the state and raise the count together.
  useRetryOnceBack(state === 'failed', retry)
  if (state === 'failed') {
    return <ViewerUnavailable name={file.name} reason={t('files.preview.readFailed')} onRetry={retry} />
  }
  return (
    <View style={{ flex: 1, backgroundColor: '#ffffff' }} testID="filePreview.page">
      {isActive ? (
        <PageOfFiles
          key={attempt}
          entry={file.name}
          readFile={async (path, signal) => {
            // The entry path is the file's own name; other paths go to beside, and null means that
            // there is no such file.
            const opened = await (path === file.name ? file : file.beside?.(path))?.open({ signal })
            return opened ? { uri: opened.url, size: opened.size, release: opened.release } : null
          }}
          onOpenLink={openLink}
          onShown={() => setState('shown')}
          onError={() => setState('failed')}
          title={file.name}
          style={{ flex: 1 }}
        />
      ) : null}
      {state === 'loading' ? (
        <View pointerEvents="none" style={[StyleSheet.absoluteFill, { backgroundColor: colors.surface }]}>
          <ViewerLoading label={t('files.preview.fetchingHtmlResources')} testID="filePreview.htmlResourceLoading" />
        </View>
      ) : null}
    </View>
  )
}

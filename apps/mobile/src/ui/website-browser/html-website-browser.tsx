/*
 * Shows a website with a loading cover, a failure notice and browser controls below it. The outer
 * component waits until the visit's promise settles, then mounts an inner one that holds the
 * start, the address on display, the page's place in its history and the load state. The embedded
 * page reports loads, errors and visits into that state. The controls act through the page's ref,
 * or begin a new start when the page has failed and is no longer mounted.
 */
import { useEffect, useRef, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { allowWebsiteNavigation, normalizeBrowserAddress } from '@/lib/website-address'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle, PageVisit } from '@/platform/views/embedded-page-types'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { iconSize, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '../buttons/action-button'
import { useMobileKeyboardState } from '../keyboard/keyboard-state'
import { Spinner } from '../notices/spinner'
import { Text } from '../text/text'
import { type ChromePlacement, WebsitePreviewChrome } from './website-preview-chrome'

export interface WebsiteVisit {
  url: string
  /** Settled once nothing holds on to the page that was shown here before. */
  snapshotClosed: Promise<unknown>
}
interface BrowserProps {
  visit: WebsiteVisit
  /** What the controls cover of this view. */
  insets: { top: number; bottom: number; left: number; right: number }
  chrome: ChromePlacement
  /** The user goes back from the first page. */
  onReturn: () => void
}

/** A website within the app, with its address line. It fills its place, which keeps clear of the system's bars. */
export function HtmlWebsiteBrowser(props: BrowserProps) {
  // Holds the promise that has settled, not a flag: when a visit brings another promise, the
  // comparison below fails in that same render and the old page is taken down at once.
  const [readyFor, setReadyFor] = useState<WebsiteVisit['snapshotClosed'] | null>(null)
  const { snapshotClosed, url } = props.visit
  useEffect(() => {
    let isLive = true
    const begin = () => isLive && setReadyFor(snapshotClosed)
    // A rejected promise lets the page begin too, as it is just as settled. After a change of
    // visit or an unmount, `isLive` keeps the old promise from setting state.
    snapshotClosed.then(begin, begin)
    return () => {
      isLive = false
    }
  }, [snapshotClosed])
  // The key gives another URL a fresh browser, with nothing left of the last one's address, place
  // or failure.
  return readyFor === snapshotClosed ? <Browser key={url} {...props} /> : <View style={{ flex: 1 }} />
}

function Browser({ visit, insets, chrome, onReturn }: BrowserProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const page = useRef<EmbeddedPageHandle>(null)
  const { height: keyboard } = useMobileKeyboardState()
  // Another start is another view: one that could not load its page leads nowhere.
  const [start, setStart] = useState(() => ({ url: normalizeBrowserAddress(visit.url), attempt: 0 }))
  // An address that cannot be normalised is still displayed as it came, while the state starts as
  // failed.
  const [address, setAddress] = useState(start.url ?? visit.url)
  const [place, setPlace] = useState<PageVisit | null>(null)
  // Only loading can turn into shown, so a load event that follows an error leaves the failure in
  // view.
  const [state, setState] = useState<'loading' | 'shown' | 'failed'>(start.url ? 'loading' : 'failed')

  // The higher attempt changes the page's key, so even the same URL gets a new view. With the
  // place cleared, going back leaves the browser until a visit is reported.
  const begin = (url: string | null) => {
    setState(url ? 'loading' : 'failed')
    setPlace(null)
    setStart(({ attempt }) => ({ url, attempt: attempt + 1 }))
  }
  // After a failure no page is mounted and the ref is empty, so a new start is needed; otherwise
  // the mounted page opens the URL and keeps its history.
  const open = (url: string) => {
    setAddress(url)
    if (state === 'failed') begin(url)
    else page.current?.open(url)
  }
  const goBack = () => (place?.canGoBack ? page.current?.goBack() : onReturn())
  // Retrying normalises the address on display, which may differ by now from the one the visit
  // began with.
  const reload = () => (state === 'failed' ? begin(normalizeBrowserAddress(address)) : page.current?.reload())
  return (
    <View style={{ flex: 1, paddingBottom: keyboard }} testID="websiteBrowser">
      <View
        style={[
          styles.page,
          {
            ...{ marginTop: insets.top, marginBottom: insets.bottom },
            ...{ marginLeft: insets.left, marginRight: insets.right },
          },
        ]}
      >
        {start.url && state !== 'failed' ? (
          <EmbeddedPage
            key={start.attempt}
            ref={page}
            source={{ url: start.url }}
            onMessage={() => undefined}
            onLoad={() => setState((was) => (was === 'loading' ? 'shown' : was))}
            onError={() => setState('failed')}
            onVisit={(next) => {
              setPlace(next)
              // The place follows every reported visit, but the address line keeps its last value
              // when the new URL fails the check that also rules top-frame navigation.
              if (allowWebsiteNavigation(next.url)) setAddress(next.url)
            }}
            allowNavigation={({ url, isTopFrame }) => !isTopFrame || allowWebsiteNavigation(url)}
            title={address}
            style={[{ flex: 1 }, state === 'loading' && { opacity: 0 }]}
            testID="websiteBrowser.page"
          />
        ) : null}
        {state === 'shown' ? null : (
          <View pointerEvents={state === 'loading' ? 'none' : 'auto'} style={styles.overlay}>
            {state === 'loading' ? <Spinner size={iconSize.xl} /> : null}
            {state === 'failed' ? (
              <>
                <Text style={styles.failure} testID="websiteBrowser.failure">
                  {t('files.website.failed')}
                </Text>
                <MainWindowActionButton action={{ label: t('message.attachmentPreview.retry'), onPress: reload }} />
              </>
            ) : null}
          </View>
        )}
      </View>
      <WebsitePreviewChrome
        {...{ address, chrome, reload, open }}
        title={place?.title}
        onBack={goBack}
        onForward={place?.canGoForward ? () => page.current?.goForward() : undefined}
        bottom={keyboard}
      />
    </View>
  )
}

/**
 * The overlay is opaque and fills the page's area, so the white behind a page does not flash while
 * it loads.
 */
const createStyles = (colors: Palette) =>
  ({
    page: { flex: 1, backgroundColor: '#ffffff' },
    overlay: {
      ...StyleSheet.absoluteFill,
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.md,
      padding: spacing.xl,
      backgroundColor: colors.surface,
    },
    failure: { ...textStyles.bodySmall, textAlign: 'center', color: colors.textPrimary },
  }) as const

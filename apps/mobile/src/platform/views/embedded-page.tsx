/*
 * Shows an address or markup in a native web view and joins it to the app by text alone. What the
 * page posts reaches `onMessage`; what the app posts is run in the page as a script that calls its
 * `onmessage`. Each navigation that the web view asks about goes through one check, which weighs
 * isolation, the caller's rule and a default in that order.
 */
import { useImperativeHandle, useRef } from 'react'
import { WebView } from 'react-native-webview'
import { deviceInfo } from '../device/device-info'
import { useTextScale } from '../screen/text-size'
import { type EmbeddedPageProps, type EmbeddedPageRequest, hiddenPageStyle } from './embedded-page-types'

/**
 * The web view's channel takes strings only, hence `String`. The closing `true` gives the injected
 * script a plain result, which some systems need.
 */
const BRIDGE = `window.hostPage = { onmessage: null, post: function (text) { window.ReactNativeWebView.postMessage(String(text)) } }; true`

/** In the page too, since not every system runs what is injected before the page's own scripts. */
const withBridge = (html: string) =>
  html.replace(/^(\s*<!doctype[^>]*>)?/i, (start) => `${start}<script>${BRIDGE}</script>`)

/** Nobody can own this name. */
const ISOLATED_ORIGIN = 'https://runtime.invalid'
/**
 * Spread into the view only for isolated pages; no property set after it there overrides one of
 * these.
 */
const ISOLATION = {
  incognito: true,
  allowFileAccess: false,
  allowFileAccessFromFileURLs: false,
  allowUniversalAccessFromFileURLs: false,
  mixedContentMode: 'never',
  mediaCapturePermissionGrantType: 'deny',
} as const

/**
 * The menu has this single entry, so the selection handler need not compare keys.
 */
const SELECTION_ACTION = 'zqtQuote'

export function EmbeddedPage(props: EmbeddedPageProps) {
  const { source, onMessage, onLoad, onError, onVisit, allowNavigation, selectionAction } = props
  const { hidden, isolated, style, testID, ref } = props
  const view = useRef<WebView<object>>(null)
  const textScale = useTextScale()
  useImperativeHandle(ref, () => ({
    post(text) {
      // `JSON.stringify` turns the text into a literal, so quotes and line breaks in it cannot end
      // the script early. While the page has set no `onmessage`, the text is dropped.
      view.current?.injectJavaScript(
        `window.hostPage.onmessage && window.hostPage.onmessage(${JSON.stringify(text)}); true`,
      )
    },
    reload: () => view.current?.reload(),
    // Navigates from within the page and leaves the `source` property as it was.
    open: (url) => view.current?.injectJavaScript(`location.assign(${JSON.stringify(url)}); true`),
    goBack: () => view.current?.goBack(),
    goForward: () => view.current?.goForward(),
    focus: () => view.current?.requestFocus(),
  }))
  // `??` falls to the default only when there is no `allowNavigation`; its `false` stands. By
  // default a page from `html` may load `about:blank` or go anywhere in an inner frame, but a web
  // address in the top frame is refused. A request that does not say which frame it is for counts
  // as the top one, the stricter case.
  const mayGo = (request: EmbeddedPageRequest) =>
    ((isolated && request.url.replace(/\/$/, '') === ISOLATED_ORIGIN) || allowNavigation?.(request)) ??
    ('url' in source || !request.isTopFrame || /^(about|data):/.test(request.url))
  // Failed loads and ended processes share `onError`. `onLoad` hangs on the end of loading, which
  // the web view reports after a failure as well, so it does not prove success.
  return (
    <WebView<object>
      ref={view}
      source={
        'url' in source
          ? { uri: source.url, ...(source.namesApp && { headers: { Referer: `https://${deviceInfo.appId}/` } }) }
          : { html: withBridge(source.html), ...(isolated && { baseUrl: ISOLATED_ORIGIN }) }
      }
      {...(isolated && ISOLATION)}
      {...(selectionAction && {
        menuItems: [{ key: SELECTION_ACTION, label: selectionAction.label }],
        onCustomMenuSelection: ({ nativeEvent }) => selectionAction.run(nativeEvent.selectedText),
      })}
      originWhitelist={['*']}
      // A page that nobody sees works with measures.
      textZoom={hidden ? 100 : Math.round(100 * textScale)}
      nestedScrollEnabled
      allowsInlineMediaPlayback
      mediaPlaybackRequiresUserAction={!props.playsSound}
      allowsFullscreenVideo
      setSupportMultipleWindows={false}
      injectedJavaScriptBeforeContentLoaded={BRIDGE}
      onMessage={(event) => onMessage(event.nativeEvent.data)}
      onLoadEnd={onLoad}
      onError={onError}
      // Where people walk about, a site's own words about a missing page say more.
      onHttpError={onVisit ? undefined : onError}
      onNavigationStateChange={
        onVisit && (({ url, title, canGoBack, canGoForward }) => onVisit({ url, title, canGoBack, canGoForward }))
      }
      onRenderProcessGone={onError}
      onContentProcessDidTerminate={onError}
      onShouldStartLoadWithRequest={({ url, isTopFrame }) => mayGo({ url, isTopFrame: isTopFrame !== false })}
      style={[{ backgroundColor: 'transparent' }, style]}
      containerStyle={hidden ? hiddenPageStyle : undefined}
      testID={testID}
    />
  )
}

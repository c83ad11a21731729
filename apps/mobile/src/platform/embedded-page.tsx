/*
 * Shows a page in a WebView and ties it to the app by text messages. `BRIDGE` runs before the
 * page's content and sets up `window.hostPage`: its `post` ends in `onMessage`, while `post` on
 * the ref calls the `onmessage` that the page has set. Text sent before the page has set one is
 * dropped.
 */
import { useImperativeHandle, useRef } from 'react'
import { WebView } from 'react-native-webview'
import { type EmbeddedPageProps, type EmbeddedPageRequest, hiddenPageStyle } from './embedded-page-types'

const BRIDGE = `window.hostPage = { onmessage: null, post: function (text) { window.ReactNativeWebView.postMessage(String(text)) } }; true`

export function EmbeddedPage(props: EmbeddedPageProps) {
  const { source, onMessage, onLoad, onError, allowNavigation, hidden, style, testID, ref } = props
  const view = useRef<WebView<object>>(null)
  useImperativeHandle(ref, () => ({
    post(text) {
      // `JSON.stringify` makes the text a script literal, so that quotes and line breaks in it
      // cannot end the string early.
      view.current?.injectJavaScript(
        `window.hostPage.onmessage && window.hostPage.onmessage(${JSON.stringify(text)}); true`,
      )
    },
    reload: () => view.current?.reload(),
  }))
  // The caller's rule comes first. Without an answer from it, a page loaded by address may go
  // anywhere, but markup may move its top frame only to `about:` and `data:`.
  const mayGo = (request: EmbeddedPageRequest) =>
    allowNavigation?.(request) ?? ('url' in source || !request.isTopFrame || /^(about|data):/.test(request.url))
  return (
    <WebView<object>
      ref={view}
      source={'url' in source ? { uri: source.url } : { html: source.html }}
      originWhitelist={['*']}
      setSupportMultipleWindows={false}
      injectedJavaScriptBeforeContentLoaded={BRIDGE}
      onMessage={(event) => onMessage(event.nativeEvent.data)}
      onLoadEnd={onLoad}
      onError={onError}
      onHttpError={onError}
      onRenderProcessGone={onError}
      onContentProcessDidTerminate={onError}
      onShouldStartLoadWithRequest={({ url, isTopFrame }) => mayGo({ url, isTopFrame: isTopFrame !== false })}
      style={[{ backgroundColor: 'transparent' }, style]}
      containerStyle={hidden ? hiddenPageStyle : undefined}
      testID={testID}
    />
  )
}

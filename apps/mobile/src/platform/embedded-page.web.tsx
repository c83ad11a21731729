import { useEffect, useImperativeHandle, useRef, useState } from 'react'
import { View } from 'react-native'
import { type EmbeddedPageProps, hiddenPageStyle } from './embedded-page-types'

const BRIDGE = `<script>window.hostPage = { onmessage: null, post: (text) => parent.postMessage(String(text), '*') };
addEventListener('message', (event) => { if (event.source === parent) window.hostPage.onmessage?.(event.data) })</script>`

/** Behind the doctype: anything before it would put the page into quirks mode. */
const withBridge = (html: string) => html.replace(/^(\s*<!doctype[^>]*>)?/i, (start) => start + BRIDGE)

/** Markup runs without an origin and cannot reach the app's storage; a page of a service keeps its own. */
export function EmbeddedPage(props: EmbeddedPageProps) {
  const { source, onMessage, onLoad, hidden, title, style, testID, ref } = props
  // To the browser, markup that chooses its own colours is a light page: only a light frame leaves its ground clear.
  const colorScheme = 'url' in source && props.colorScheme ? props.colorScheme : 'light'
  const frame = useRef<HTMLIFrameElement>(null)
  const [load, setLoad] = useState(0)
  const receive = useRef(onMessage)
  receive.current = onMessage
  useEffect(() => {
    const listen = (event: MessageEvent) => {
      if (event.source === frame.current?.contentWindow && typeof event.data === 'string') receive.current(event.data)
    }
    window.addEventListener('message', listen)
    return () => window.removeEventListener('message', listen)
  }, [])
  useImperativeHandle(ref, () => ({
    post: (text) => frame.current?.contentWindow?.postMessage(text, '*'),
    reload: () => setLoad((count) => count + 1),
  }))
  return (
    <View style={hidden ? hiddenPageStyle : style} testID={testID}>
      <iframe
        key={load}
        ref={frame}
        title={title ?? ''}
        {...('url' in source
          ? { src: source.url, sandbox: 'allow-scripts allow-forms allow-same-origin' }
          : { srcDoc: withBridge(source.html), sandbox: 'allow-scripts allow-forms' })}
        onLoad={onLoad}
        style={{ border: 0, outline: 0, width: '100%', height: '100%', background: 'transparent', colorScheme }}
      />
    </View>
  )
}

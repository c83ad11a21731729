import { useEffect, useImperativeHandle, useRef, useState } from 'react'
import { View } from 'react-native'
import { type EmbeddedPageProps, hiddenPageStyle } from './embedded-page-types'

const BRIDGE = `<script>window.hostPage = { onmessage: null, post: (text) => parent.postMessage(String(text), '*') };
addEventListener('message', (event) => { if (event.source === parent) window.hostPage.onmessage?.(event.data) })
addEventListener('keydown', (event) => { if (event.key === 'Escape' && !event.isComposing) parent.postMessage({ key: 'Escape' }, '*') })
for (const move of ['wheel', 'touchmove']) addEventListener(move, () => parent.postMessage({ move }, '*'), { passive: true })</script>`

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
      if (!frame.current || event.source !== frame.current.contentWindow) return
      if (typeof event.data === 'string') receive.current(event.data)
      // A key pressed in the page is none of the app's, yet Escape closes what is open there.
      else if (event.data?.key === 'Escape' && document.activeElement === frame.current)
        window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
      // What scrolls over the page scrolls the list around it, which must know that it was a person.
      else if (event.data?.move) frame.current.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
    }
    window.addEventListener('message', listen)
    return () => window.removeEventListener('message', listen)
  }, [])
  useImperativeHandle(ref, () => ({
    post: (text) => frame.current?.contentWindow?.postMessage(text, '*'),
    reload: () => setLoad((count) => count + 1),
    open: (url) => frame.current?.contentWindow?.location.replace(url),
    // Without `onVisit` nobody knows whether there is a page to go to.
    goBack: () => undefined,
    goForward: () => undefined,
    // What takes the focus in the page brings it here.
    focus: () => undefined,
  }))
  return (
    <View key={load} aria-hidden={hidden} style={hidden ? hiddenPageStyle : style} testID={testID}>
      {/* Another page in the same frame would be one more step for the browser's Back. */}
      <iframe
        key={'url' in source ? source.url : source.html}
        tabIndex={hidden ? -1 : undefined}
        ref={frame}
        title={title ?? ''}
        allowFullScreen={'url' in source}
        allow={props.playsSound ? 'autoplay; picture-in-picture' : undefined}
        {...('url' in source
          ? { src: source.url, sandbox: 'allow-scripts allow-forms allow-same-origin' }
          : { srcDoc: withBridge(source.html), sandbox: 'allow-scripts allow-forms' })}
        onLoad={onLoad}
        style={{ border: 0, outline: 0, width: '100%', height: '100%', background: 'transparent', colorScheme }}
      />
    </View>
  )
}

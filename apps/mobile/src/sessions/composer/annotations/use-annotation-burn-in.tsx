/*
 * Connects a burn-in queue to a hidden embedded page. The queue asks for a page by key, the hook
 * renders one under that key, and requests go in as JSON while messages and errors come back with
 * the key of their page. The caller must render the returned host, or there is no page to work in.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { buildAnnotationBurnInHtml } from './annotation-burn-in'
import { createAnnotationBurnInQueue } from './annotation-burn-in-queue'

/** The burn-in queue of one screen, with the hidden page that it works in. */
export function useAnnotationBurnIn() {
  const [shownKey, setShownKey] = useState<number | null>(null)
  // Changes at once, whereas the state waits for a render, so inject compares its key with this.
  const shown = useRef<number | null>(null)
  const page = useRef<EmbeddedPageHandle>(null)
  const queue = useMemo(() => {
    const show = (key: number | null) => {
      shown.current = key
      setShownKey(key)
    }
    return createAnnotationBurnInQueue({
      mount: show,
      unmount: () => show(null),
      inject(key, request) {
        // False tells the queue that nothing was posted, because the key is outdated or the page
        // is not mounted.
        if (key !== shown.current || !page.current) return false
        page.current.post(JSON.stringify(request))
        return true
      },
    })
  }, [])
  useEffect(
    () => () => {
      queue.dispose()
      shown.current = null
      setShownKey(null)
    },
    [queue],
  )
  const html = useMemo(buildAnnotationBurnInHtml, [])
  const host =
    shownKey === null ? null : (
      <EmbeddedPage
        key={shownKey}
        ref={page}
        hidden
        isolated
        source={{ html }}
        onMessage={(text) => queue.handleMessage(shownKey, text)}
        onError={() => queue.handleProcessGone(shownKey, 'render process gone')}
        testID="composer.annotationBurnIn"
      />
    )
  return { burnIn: queue.burnIn, acquireWarm: queue.acquireWarm, host }
}

/*
 * Shows one small app inline in an embedded page and ties that page to its controller. The
 * controller opens the app over the device link, and the document it gives becomes the HTML of the
 * page; until then nothing is drawn. Once the page reports ready, messages run both ways: `post`
 * carries the controller's into the page, and `receive` checks what comes out for size, rate and
 * key before handing it on. Heights that the app asks for pass a guard and are kept in
 * `runningApps`. Unmounting, or a change of app or session, closes the controller.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { encodeBase64Url } from 'tamber-shared/base64url'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { asRecord, parseJson, readNumber, type UnknownRecord } from '@/lib/read-record'
import { appState } from '@/platform/device/app-state'
import { randomBytes } from '@/platform/device/crypto'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { useTheme } from '@/theme/theme-provider'
import { McpAppHeightGuard } from './height-guard'
import { McpAppController, type McpAppDocument } from './mcp-app-controller'
import { runningApps } from './running-apps'
import { mcpAppSandboxDocument } from './sandbox-document'

const MCP_APPS_INVOKE = 'tamber:mcp-apps:v1'
const FIRST_HEIGHT = 240
const MAX_MESSAGE = 1_000_000
/** More than an app needs and less than what would hold up the phone. */
const MESSAGES_A_SECOND = 200

interface McpAppFrameProps {
  id: string
  deviceId: string
  sessionId: string
  clientId: string
  title: string
  onError: (error: unknown) => void
  openLink: (url: string) => Promise<void>
}

/** A small app at work. It ends with this component, and when the user leaves the phone's app. */
export function McpAppFrame(props: McpAppFrameProps) {
  const { id, deviceId, sessionId, clientId, title } = props
  const { invoke } = useDeviceLinkOperations()
  const { mode } = useTheme()
  const page = useRef<EmbeddedPageHandle>(null)
  // The effect reads the callbacks from here, so a parent that passes new functions on a render
  // does not restart the app.
  const latest = useRef(props)
  latest.current = props
  const [document, setDocument] = useState<McpAppDocument | null>(null)
  // A height kept from an earlier showing comes first, so the row starts at that size and not at
  // 240.
  const [height, setHeight] = useState(runningApps.heightOf(id) ?? FIRST_HEIGHT)
  // Made once per mount: the page carries the key in its HTML, and another key would mean another
  // page.
  const bridgeKey = useMemo(() => encodeBase64Url(randomBytes(32)), [])
  const controller = useRef<McpAppController | null>(null)
  const flood = useRef({ second: 0, count: 0 })

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the theme does not begin the app anew
  useEffect(() => {
    const guard = new McpAppHeightGuard()
    const follow = ({ method, params }: UnknownRecord) => {
      const asked = method === 'ui/notifications/size-changed' ? readNumber(asRecord(params)?.height, 1) : null
      if (asked === null) return
      const next = guard.accept(asked, Date.now())
      runningApps.keepHeight(id, next)
      setHeight(next)
    }
    const own = new McpAppController({
      clientId,
      invoke: (request) => invoke(deviceId, MCP_APPS_INVOKE, [sessionId, request]),
      post: (message) => page.current?.post(JSON.stringify(message)),
      onState: follow,
      onError: (error) => latest.current.onError(error),
      openLink: (url) => latest.current.openLink(url),
    })
    controller.current = own
    // An `open` that ends after the cleanup must neither set a document nor report an error.
    let isShown = true
    own
      .open({ theme: mode, displayMode: 'inline', platform: 'mobile' })
      .then((opened) => isShown && setDocument(opened))
      .catch((error) => isShown && latest.current.onError(error))
    const stop = appState.subscribe(() => {
      if (appState.get() !== 'active') runningApps.close(id)
    })
    return () => {
      isShown = false
      stop()
      void own.close().catch(() => undefined)
    }
  }, [id, deviceId, sessionId, clientId, invoke])

  const receive = (text: string) => {
    const second = Math.floor(Date.now() / 1_000)
    const { current } = flood
    if (current.second !== second) Object.assign(current, { second, count: 0 })
    current.count += 1
    // The count comes before the key, so messages without it use up the allowance too. The 200th
    // in one clock second still passes, the 201st fails the app, and an overlong text is never
    // parsed.
    if (text.length > MAX_MESSAGE || current.count > MESSAGES_A_SECOND)
      return controller.current?.fail(new Error('MCP_APP_TOO_MANY_MESSAGES'))
    const sent = asRecord(parseJson(text))
    // Frames within the app reach this way too, without the key.
    if (sent?.key !== bridgeKey) return
    const message = asRecord(sent.message)
    // An app cannot send this itself: the sandbox page drops the app's methods that begin with
    // `ui/notifications/sandbox-`.
    if (message?.method === 'ui/notifications/sandbox-proxy-ready') controller.current?.sandboxReady()
    else controller.current?.receive(message)
  }
  const html = useMemo(
    () => document && mcpAppSandboxDocument(bridgeKey, document.csp, document.frameDomains),
    [document, bridgeKey],
  )
  if (!html) return null
  return (
    <EmbeddedPage
      ref={page}
      isolated
      onError={() => controller.current?.fail(new Error('MCP_APP_LOAD_FAILED'))}
      onMessage={receive}
      source={{ html }}
      style={{ height, width: '100%' }}
      testID="mcpApp.frame"
      title={title}
    />
  )
}

import { useEffect, useRef, useState } from 'react'
import { log } from '@/lib/log'
import { asRecord, parseJson } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { firstScreenShown } from '@/ui/navigation/first-screen'

/** A page whose process ended twice would end again. */
const MAX_CRASHES = 2
/** So long the first screen has the processor to itself: a page takes a good part of what that needs. */
const AFTER_FIRST_SCREEN_MS = 500
const POLICY = "default-src 'none'; script-src 'unsafe-inline'; connect-src 'none';"
const pageOf = (program: string) =>
  `<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="${POLICY}"></head><body><script>${program}</script></body></html>`

export interface HiddenRuntimePageProps {
  program: string
  enabled: boolean
  /** Another owner gets a page of its own. */
  owner: string
  maxMessageLength: number
  crashMessage: string
  /** The page's program runs. Returns what is to be done when the page goes. */
  attach(post: (text: string) => void): () => void
  receive(message: Record<string, unknown>): void
}

/** A program apart from the app, for what only a page can do. It lives while the user has the app before them. */
export function HiddenRuntimePage(props: HiddenRuntimePageProps) {
  const { program, enabled, owner } = props
  const [isActive, setActive] = useState(() => appState.get() === 'active')
  const [departures, setDepartures] = useState(0)
  const [crashes, setCrashes] = useState(0)
  const [isDue, setDue] = useState(false)
  const isFirstScreenShown = useStore(firstScreenShown)
  useEffect(() => {
    if (!isFirstScreenShown) return
    const timer = setTimeout(() => setDue(true), AFTER_FIRST_SCREEN_MS)
    return () => clearTimeout(timer)
  }, [isFirstScreenShown])
  useEffect(
    () =>
      appState.subscribe(() => {
        const active = appState.get() === 'active'
        if (!active) setDepartures((count) => count + 1)
        setActive(active)
      }),
    [],
  )
  const handleCrash = () => {
    log('warn', 'device-link', props.crashMessage)
    setCrashes((count) => Math.min(MAX_CRASHES, count + 1))
  }
  if (!isDue || !enabled || !isActive || crashes >= MAX_CRASHES) return null
  const key = [owner, crashes, departures].join(':')
  return <RuntimePage key={key} {...props} html={pageOf(program)} onCrash={handleCrash} />
}

/** One page from its load to its end. */
function createLife() {
  const life = {
    isLive: true,
    detach: null as (() => void) | null,
    end() {
      life.isLive = false
      life.detach?.()
      life.detach = null
    },
  }
  return life
}

function RuntimePage(props: HiddenRuntimePageProps & { html: string; onCrash: () => void }) {
  const { html, maxMessageLength, attach, receive, onCrash } = props
  const page = useRef<EmbeddedPageHandle>(null)
  const [life] = useState(createLife)
  useEffect(() => {
    life.isLive = true
    // At once, before React takes the page away: nothing may be sent into a page that is going.
    const unsubscribe = appState.subscribe(() => {
      if (appState.get() !== 'active') life.end()
    })
    return () => {
      unsubscribe()
      life.end()
    }
  }, [life])

  const post = (text: string) => {
    if (!life.isLive || !page.current) throw new Error('DIRECT_RUNTIME_CLOSED')
    page.current.post(text)
  }
  const handleMessage = (text: string) => {
    if (!life.isLive || text.length > maxMessageLength) return
    const message = asRecord(parseJson(text))
    if (!message) return
    if (message.type === 'ready') life.detach ??= attach(post)
    else receive(message)
  }
  return (
    <EmbeddedPage
      ref={page}
      source={{ html }}
      isolated
      hidden
      onMessage={handleMessage}
      onError={() => {
        if (!life.isLive) return
        life.end()
        onCrash()
      }}
    />
  )
}

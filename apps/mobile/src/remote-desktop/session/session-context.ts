/*
 * Builds the state that the parts of a session screen share and hands it out by context.
 * useDesktopSessionState joins the connection, the safety state, the window's layout and the one
 * open thing into a single object, which useDesktopSession reads back further down the tree.
 * Commands go to the viewer page as JSON through send. What is open should be changed by show,
 * since it also releases keys and moves the text focus.
 */
import { createContext, type RefObject, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { useKeyboardCover } from '@/ui/keyboard/above-keyboard'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import type { DesktopConnection } from '../connection/desktop-connection'
import type { DesktopState, DesktopSubject } from '../connection/desktop-state'
import { type FoldDesktopLayout, foldDesktopLayout } from '../fold/fold-layout'
import { type RemoteDesktopSafety, useRemoteDesktopSafety } from '../safety/use-remote-desktop-safety'
import type { ViewerCommand } from '../viewer/viewer-messages'
import type { DesktopRequester } from '../viewing/viewer-session'
import { useScreenEdgePadding } from './screen-edge-padding'
import { useDesktopConnection } from './use-desktop-connection'

export interface SessionProps {
  deviceId: string
  deviceName: string
  subject: DesktopSubject
  onBack: () => void
}
/** What lies open beside or over the picture; one thing at a time. */
export type Open = 'nothing' | 'inputMethod' | 'computerKeyboard' | 'operations' | 'windows'

/** What the parts of the screen share. */
export interface DesktopSession extends SessionProps {
  page: RefObject<EmbeddedPageHandle | null>
  connection: DesktopConnection
  state: DesktopState
  request: DesktopRequester
  safety: RemoteDesktopSafety
  /** To the page that shows the picture. */
  send: (command: ViewerCommand) => void
  open: Open
  show: (next: Open) => void
  /**
   * Also false while there is no lease.
   */
  isInputAllowed: boolean
  /**
   * Derived from open and isInputAllowed, so losing control hides the keyboard without a change to
   * open.
   */
  isKeyboard: boolean
  layout: {
    landscape: boolean
    /** The phone stands half folded: the picture above, the hands below. */
    fold: FoldDesktopLayout | null
    padding: ReturnType<typeof useScreenEdgePadding>
    bottom: number
  }
}

/**
 * The null default marks a missing provider, which useDesktopSession turns into an error at once
 * instead of a failure later on.
 */
const Context = createContext<DesktopSession | null>(null)
export const DesktopSessionContext = Context.Provider

export function useDesktopSession(): DesktopSession {
  const session = useContext(Context)
  if (!session) throw new Error('This belongs into the screen of a computer')
  return session
}

export function useDesktopSessionState(props: SessionProps): DesktopSession {
  const { deviceId, subject } = props
  const page = useRef<EmbeddedPageHandle>(null)
  const { connection, request, state } = useDesktopConnection(deviceId, subject, page)
  const safety = useRemoteDesktopSafety(deviceId, state, request)
  const [open, setOpen] = useState<Open>('nothing')
  // The page is looked up at the time of the call, so send can stay the same function over all
  // renders. While no page is mounted the command is dropped, not kept for later.
  const send = useCallback((command: ViewerCommand) => page.current?.post(JSON.stringify(command)), [])
  const isInputAllowed = state.lease?.controlling === true && !state.viewOnly
  const isKeyboard = isInputAllowed && (open === 'inputMethod' || open === 'computerKeyboard')

  const insets = useSafeAreaInsets()
  const window = useAdaptiveWindow()
  const covered = useKeyboardCover()
  // A fold's layout depends on how much of the window the phone's keyboard covers, so it is worked
  // out anew when either changes.
  const fold = useMemo(() => foldDesktopLayout(window, covered), [window, covered])
  const padding = useScreenEdgePadding(insets, { windowWidth: window.width, windowHeight: window.height })

  // What ended there is said where the panel lies.
  const isEndedThere = state.failure === 'hostDisconnected'
  // Runs when the flag changes, not on each render, so something can be opened again while the
  // failure still stands.
  useEffect(() => {
    if (isEndedThere) setOpen('nothing')
  }, [isEndedThere])

  const show = (next: Open) => {
    // Comes before the change, and also when switching from one keyboard to the other: a key still
    // held, such as a modifier, would otherwise stay down on the computer after its button is
    // gone.
    if (open === 'inputMethod' || open === 'computerKeyboard') send({ type: 'events', events: [{ kind: 'release' }] })
    // A phone shows its keyboard only for the view that has the focus.
    if (next === 'inputMethod') page.current?.focus()
    // Sent for each change, so that opening anything else, or nothing, also takes the text focus
    // away again.
    send({ type: 'focusText', focused: next === 'inputMethod' })
    setOpen(next)
  }
  // A window as wide as it is high counts as upright. A live screen gets no fold layout, even on a
  // phone that stands half folded.
  return {
    ...props,
    ...{ page, connection, request, state, safety, send, open, show, isInputAllowed, isKeyboard },
    layout: {
      landscape: window.width > window.height,
      fold: subject.screen ? null : fold,
      ...{ padding, bottom: insets.bottom },
    },
  }
}

/*
 * Lays out one remote desktop session: the picture, the tools, the keyboard and the panels that
 * lie over them. RemoteDesktopSession builds the session object once and hands it down by context,
 * so the parts below read what is open, the layout and the capabilities from there. With a fold,
 * the tools or the keyboard go into the lower half; without one, the toolbar sits beside or below
 * the picture and the keyboard under both. Taps go back through show, which changes what is open
 * and so decides what is drawn next.
 */
import { View } from 'react-native'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { AboveKeyboard } from '@/ui/keyboard/above-keyboard'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { LiveScreenLayer } from '../live-screens/live-screen-layer'
import { OperationsPanel } from '../operations/operations-panel'
import { foldSkinChoice } from '../preferences/stored-choices'
import { RemoteDesktopToolbar } from '../toolbar/toolbar'
import { RemoteDesktopWindows } from '../toolbar/windows-list'
import { FoldControls } from './fold-controls'
import { KeyboardPanel } from './keyboard-panel'
import { PictureArea } from './picture-area'
import {
  type DesktopSession,
  DesktopSessionContext,
  type SessionProps,
  useDesktopSession,
  useDesktopSessionState,
} from './session-context'
import { useDesktopActions } from './use-desktop-actions'

/** A row of keys stays over the phone's own keyboard. */
const LEAST_BELOW = 44

/** A computer's screen in the hand: its picture, and around it what a hand needs to work on it. */
export function RemoteDesktopSession(props: SessionProps) {
  // Called once here and not in the parts below, since each call makes a connection and an open
  // state of its own. The parts read the context instead.
  const session = useDesktopSessionState(props)
  const { layout, isKeyboard, show, subject } = session
  const { fold, landscape, padding, bottom } = layout
  const styles = useThemedStyles(createStyles)
  // Tied to isKeyboard and not to open: without the right to input no keyboard is drawn, even
  // while open still names one.
  useBackCloses(isKeyboard, () => show('nothing'))
  // The gap between the halves. With the media at y 0 and 400 high and the controls at y 424, the
  // lower half begins 424 - 0 - 400 = 24 further down; without this margin it would slide up into
  // the gap.
  const betweenHalves = fold ? fold.controls.y - fold.media.y - fold.media.height : 0
  return (
    <DesktopSessionContext value={session}>
      <AboveKeyboard style={[styles.screen, padding]} testID="remoteDesktop.layout">
        <View style={[fold ? { height: fold.media.height, flexShrink: 1 } : styles.fill, landscape && styles.row]}>
          <PictureArea />
          {fold ? null : <Toolbar />}
        </View>
        {fold ? (
          <View style={[styles.fill, { marginTop: betweenHalves, minHeight: LEAST_BELOW }]}>
            <LowerHalf />
          </View>
        ) : isKeyboard ? (
          <Keyboard />
        ) : null}
        <View style={{ height: bottom }} />
        {subject.screen ? <LiveScreenLayer /> : null}
        <Panels />
      </AboveKeyboard>
    </DesktopSessionContext>
  )
}

/**
 * Toolbar and LowerHalf both ask this, so that the tools and the fold's controls come and go
 * together.
 */
const toolsAreShown = ({ state, subject, isKeyboard }: DesktopSession) =>
  state.hasPicture && !isKeyboard && !subject.screen

function Toolbar() {
  const session = useDesktopSession()
  const { state, subject, layout, open, show, isInputAllowed, isKeyboard } = session
  const { act, openWindows, showDesktop } = useDesktopActions()
  // The capabilities may not have come yet. Both names are then undefined, no workspace handlers
  // are passed, and the toolbar shows its entries for windows and desktop instead.
  const { workspaceNavigation, omarchyMenu } = state.capabilities ?? {}
  // Stands after the hooks, as React needs the same hooks to run on each render.
  if (!toolsAreShown(session)) return null
  return (
    <RemoteDesktopToolbar
      landscape={layout.landscape}
      windowOnly={subject.handoff !== undefined}
      canControl={isInputAllowed}
      keyboard={isKeyboard}
      operations={open === 'operations'}
      onWindows={openWindows}
      onDesktop={showDesktop}
      onWorkspaceLeft={workspaceNavigation ? () => act('workspaceLeft') : undefined}
      onWorkspaceRight={workspaceNavigation ? () => act('workspaceRight') : undefined}
      onOmarchyMenu={omarchyMenu ? () => act('omarchyMenu') : undefined}
      onKeyboard={() => show('inputMethod')}
      onOperations={() => show(open === 'operations' ? 'nothing' : 'operations')}
    />
  )
}

function Keyboard({ fills = false }: { fills?: boolean }) {
  const { layout, open, show, state } = useDesktopSession()
  const { keys, transferClipboard } = useDesktopActions()
  // The key wiring depends on the computer's platform, so nothing is drawn until the capabilities
  // are known.
  if (!state.capabilities) return null
  return (
    <KeyboardPanel
      {...keys}
      landscape={layout.landscape}
      fills={fills}
      isInputMethod={open === 'inputMethod'}
      onMode={() => show(open === 'inputMethod' ? 'computerKeyboard' : 'inputMethod')}
      onClipboard={transferClipboard}
      onClose={() => show('nothing')}
    />
  )
}

/** Below the fold. */
function LowerHalf() {
  const session = useDesktopSession()
  const skin = useStore(foldSkinChoice)
  // The keyboard takes the whole lower half, so neither the controls nor the toolbar are drawn
  // beside it.
  if (session.isKeyboard) return <Keyboard fills />
  return (
    <>
      {toolsAreShown(session) ? <FoldControls /> : null}
      {/* This keyboard has the way to the rest at its own end. */}
      {skin === 'keyboard' ? null : <Toolbar />}
    </>
  )
}

/**
 * The operations open without a lease; the list of windows needs one, and the right to input as
 * well. If that right is lost, the list goes away while open stays 'windows', so it returns with
 * the right. The lease is also its key: a new lease mounts the list afresh, with no rows, failure
 * or busy state left over from the old one.
 */
function Panels() {
  const { state, request, deviceName, layout, open, show, isInputAllowed } = useDesktopSession()
  const { lease } = state
  if (open === 'operations') return <OperationsPanel />
  if (open !== 'windows' || !lease || !isInputAllowed) return null
  return (
    <RemoteDesktopWindows
      key={lease.lease}
      lease={lease.lease}
      request={request}
      caption={deviceName}
      landscape={layout.landscape}
      onClose={() => show('nothing')}
    />
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    fill: { flex: 1, minWidth: 0, minHeight: 0 },
    row: { flexDirection: 'row' },
  }) as const

/*
 * Answers what a phone asks about this computer's screen, over one channel whose requests differ
 * by op. A request passes the gates in answer, which depend on the settings made at the desk, and
 * then either starts a viewing or goes to answerViewer with the viewing found by phone and lease.
 * That Viewing holds the state between requests: the display, whether the phone controls it, and
 * whether the clipboards are in step. Pictures, video, modes, windows and clipboard go through the
 * screen; leases and control go through the viewings. Without a screen the channel is not served
 * at all.
 */
import { parseClipboardContent } from 'tamber-shared/remote-desktop/clipboard-content'
import { REMOTE_DESKTOP_CHANNEL, type RemoteDesktopCapabilities } from 'tamber-shared/remote-desktop/protocol'
import { parseRemoteDesktopRequest, type RemoteDesktopRequest } from 'tamber-shared/remote-desktop/requests'
import type { PhoneLink } from '../link/phone-link.ts'
import { Refusal } from '../refusal.ts'
import type { ClipboardTransfers } from '../remote-desktop/clipboard-transfers.ts'
import type { HostScreen } from '../remote-desktop/host-screen.ts'
import type { Viewing, Viewings } from '../remote-desktop/viewings.ts'
import { type ChannelGroup, serve } from './channel.ts'

/**
 * Bounds the answer to a window list; the windows after the first 256 are dropped without a sign.
 */
const MAX_WINDOWS = 256

/** The screen of this computer, for the phone that looks at it. */
export const remoteDesktopChannels: ChannelGroup = ({ screen }) =>
  screen
    ? [serve(REMOTE_DESKTOP_CHANNEL, ([request], link) => answer(screen, parseRemoteDesktopRequest(request), link))]
    : []

/**
 * One object is handed to every request, so settings changed in place take effect from the next
 * request on.
 */
export interface SharedScreen {
  screen: HostScreen
  viewings: Viewings
  clipboard: ClipboardTransfers
  /** As set at the desk. */
  settings: { enabled: boolean; permissions: { screenRecording: string; accessibility: string }; video: boolean }
}

/**
 * The order of the checks is the rule here. Each gate lets through the requests that must work
 * without what the next gate demands, so moving a line changes what a phone can still do when the
 * desktop is switched off or a permission is missing.
 */
function answer(shared: SharedScreen, request: RemoteDesktopRequest, { phoneId }: PhoneLink): unknown {
  const { viewings, settings } = shared
  // Comes before the enabled check, so that a phone can learn from the answer that the desktop is
  // switched off.
  if (request.op === 'capabilities') return capabilities(shared)
  // Whoever leaves may always do so, and find the computer locked afterwards.
  if (request.op === 'stop') return answerViewer(shared, request, viewings.require(phoneId, request.lease))
  if (!settings.enabled) throw new Refusal('DESKTOP_DISABLED', 'Remote desktop is switched off here')
  // Asked before the recording permission is demanded; otherwise a phone could not find out which
  // permission is lacking.
  if (request.op === 'permissions') return settings.permissions
  if (settings.permissions.screenRecording !== 'granted')
    throw new Refusal('DESKTOP_SCREEN_PERMISSION_REQUIRED', 'The system does not let the screen be recorded')
  // From here on every op but start needs a lease that belongs to this phone.
  if (request.op !== 'start') return answerViewer(shared, request, viewings.require(phoneId, request.lease))
  // Any handoff is refused, even null, since only undefined passes. A named device screen is
  // refused in the same way below, both before a viewing is started.
  if (request.handoff !== undefined) throw new Refusal('DESKTOP_HANDOFF_UNAVAILABLE', 'No window is handed over')
  if (request.screen) throw new Refusal('DESKTOP_SCREEN_NOT_FOUND', 'No such device screen')
  return viewings.start({
    phoneId,
    displayId: request.displayId,
    takeover: request.takeover === true,
    resume: request.resume === true,
    control: request.control === true,
  })
}

/**
 * With the desktop switched off the displays are not even asked for and the list is empty. Control
 * depends on the accessibility permission alone, so a phone may be told that it can look but not
 * control.
 */
async function capabilities({ screen, settings }: SharedScreen): Promise<RemoteDesktopCapabilities> {
  return {
    version: 1,
    enabled: settings.enabled,
    canControl: settings.permissions.accessibility === 'granted',
    platform: 'linux',
    displays: settings.enabled ? await screen.displays() : [],
    permissions: settings.permissions,
    automaticReconnect: true,
    connectionTakeover: true,
    autoControl: true,
    videoSettings: true,
    trickleIce: true,
    cursorOverlay: true,
    windowActions: true,
    displayModes: true,
    resolutionRestore: true,
    viewerDisplay: true,
    viewerDisplayRestore: true,
    liveDisplaySwitch: true,
    lockOnExit: true,
    idleLock: true,
    clipboardSync: true,
    clipboardInline: true,
    clipboardContent: true,
  }
}

/**
 * The requests whose type has a lease. The compiler thereby keeps those without one, such as
 * start, out of answerViewer.
 */
type ViewerRequest = Extract<RemoteDesktopRequest, { lease: string }>

/**
 * Being async, it turns a Refusal thrown in any branch into a rejected promise. Branches that need
 * a right call requireControl or requireSync before they touch the screen or the clipboard.
 */
async function answerViewer(shared: SharedScreen, request: ViewerRequest, viewing: Viewing): Promise<unknown> {
  const { screen, viewings, settings } = shared
  // Reads the viewing when called, not when defined, so it goes by the control that the phone has
  // at that moment.
  const requireControl = () => {
    if (!viewing.controlling) throw new Refusal('DESKTOP_VIEW_ONLY', 'This phone may only look')
  }
  const requireSync = () => {
    if (!viewing.syncsClipboard) throw new Refusal('DESKTOP_CLIPBOARD_UNAVAILABLE', 'The clipboards are apart')
  }
  switch (request.op) {
    case 'stop':
      return viewings.end(viewing, { lock: request.lockScreen === true })
    case 'heartbeat': {
      // A wish that was not sent is left out of the object altogether, and is not passed on as
      // undefined. So lockOnExit: false arrives as a wish, while a missing one does not.
      const { idleMinutes, lockOnExit } = request
      const wishes = {
        ...(idleMinutes !== undefined && { idleMinutes }),
        ...(lockOnExit !== undefined && { lockOnExit }),
      }
      await viewings.heartbeat(viewing, wishes)
      // Read after the await, so the phone learns whether it still has control once the heartbeat
      // is done.
      return { controlling: viewing.controlling }
    }
    case 'control':
      await viewings.control(viewing, request.enabled)
      // Reports what the viewing holds afterwards, not what was requested.
      return { controlling: viewing.controlling }
    case 'frame':
      // A phone that draws the cursor itself sends cursorOverlay, and the flag is turned round for
      // picture: true becomes false.
      return screen.picture(viewing.displayId, !request.cursorOverlay)
    case 'input':
      return viewings.input(viewing, request.events)
    case 'offer': {
      if (!settings.video) throw new Refusal('DESKTOP_CAPTURE_PENDING', 'The screen cannot be recorded yet')
      // An offer without an attemptId goes by the name 'only'. Defaults apply field by field:
      // settings of { fps: 60 } keep bitrate 0 and no audio.
      const { sdp, attemptId = 'only', settings: wishes } = request
      const { fps = 30, bitrate = 0, audio = false } = wishes ?? {}
      return { sdp: await screen.sendVideo({ displayId: viewing.displayId, sdp, attemptId, fps, bitrate, audio }) }
    }
    case 'ice': {
      const { attemptId, after } = request
      const { candidates, complete } = await screen.exchangeIce(attemptId, after, request.candidates)
      // The phone sends next back as after to go on where it stopped. With after at 3 and two
      // candidates found, next is 5; with none it stays at 3.
      return { attemptId, next: after + candidates.length, complete, candidates }
    }
    case 'displayModes':
      return screen.modes(viewing.displayId)
    case 'resolution': {
      // The mode is looked up among those of the viewed display, so an id from another display or
      // an outdated list is refused before anything is resized.
      const mode = (await screen.modes(viewing.displayId)).find(({ id }) => id === request.modeId)
      if (!mode) throw new Refusal('INVALID_REQUEST', 'No such mode')
      return changed(shared, viewing, request, { width: mode.width, height: mode.height })
    }
    case 'viewerDisplay': {
      const { width, height } = request
      // Repeats the size that was asked for beside the lease, under a key of its own.
      return {
        ...(await changed(shared, viewing, request, { width, height })),
        viewerDisplayRequest: { width, height },
      }
    }
    case 'restoreViewerDisplay':
      // A null size stands for going back, where the two cases above pass a width and height.
      return changed(shared, viewing, request, null)
    case 'windowAction':
      requireControl()
      // Listing, too, needs control, as requireControl stands before all window actions.
      if (request.action === 'list') return (await screen.windows()).slice(0, MAX_WINDOWS)
      if (request.action === 'desktop') return screen.showDesktop()
      if (request.action !== 'activate') throw new Refusal('INVALID_REQUEST', 'This desktop has no work spaces')
      // The window may have been closed since the phone listed it, which is why the result is
      // checked.
      if (!(await screen.activate(request.id))) throw new Refusal('NOT_FOUND', 'This window is gone')
      return null
    case 'clipboardSync':
      // Kept on the viewing, so it holds for this viewing's later requests. Switching it needs no
      // control, but requests for clipboard content do.
      viewing.syncsClipboard = request.enabled
      return null
    case 'clipboardVersion':
      requireSync()
      // Only the version is sent, so a phone can notice a change without receiving the content.
      return { version: (await screen.readClipboard()).version }
    case 'clipboardContent':
      requireControl()
      // Content asked for on behalf of the sync needs both rights; a single copy needs control
      // alone.
      if (request.sync) requireSync()
      return shared.clipboard.answer(request)
    case 'clipboard': {
      requireControl()
      if (request.action === 'paste') return screen.writeClipboard(JSON.stringify({ text: request.text }))
      const { content } = await screen.readClipboard()
      // Clipboard content without a text part gives an empty text. Where there is no content at
      // all, the falsy value itself is passed on and nothing is parsed.
      return { text: content && (parseClipboardContent(content).text ?? '') }
    }
  }
}

/** The video goes on with the new size; control stays only where it was asked for. */
async function changed(
  { viewings }: SharedScreen,
  viewing: Viewing,
  { keepVideo, control }: { keepVideo?: true; control?: true },
  size: { width: number; height: number } | null,
) {
  // The resize comes first, as its lease is what the phone gets back. If it fails, control has not
  // been touched.
  const lease = await viewings.resize(viewing, size)
  if (!control) await viewings.control(viewing, false)
  // controlling is spread after the lease and read after control was settled, so it overrides a
  // field of that name in the lease. videoKept appears only when keepVideo was asked for.
  return { ...lease, controlling: viewing.controlling, ...(keepVideo && { videoKept: true }) }
}

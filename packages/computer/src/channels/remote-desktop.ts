/*
 * Answers what a phone asks of this computer's screen, over one channel that is served only where
 * a shared screen exists. A parsed request passes the checks in `answer` in a fixed order: desk
 * switch, then recording permission, then the lease of the phone that asks. A start request picks
 * a surface and hands it to the viewings, whose lease later requests must name. Those requests end
 * in `answerViewer`, where the Viewing found by lease carries the shared state: who controls,
 * whether clipboards are in step, and whether to lock on exit.
 */
import { parseClipboardContent } from 'tamber-shared/remote-desktop/clipboard-content'
import { REMOTE_DESKTOP_CHANNEL, type RemoteDesktopCapabilities } from 'tamber-shared/remote-desktop/protocol'
import { parseRemoteDesktopRequest, type RemoteDesktopRequest } from 'tamber-shared/remote-desktop/requests'
import type { PhoneLink } from '../link/phone-link.ts'
import { Refusal } from '../refusal.ts'
import type { ClipboardTransfers } from '../remote-desktop/clipboard-transfers.ts'
import { DEVICE_SURFACE, type HostScreen, WINDOW_SURFACE } from '../remote-desktop/host-screen.ts'
import type { Subject, Viewing, Viewings } from '../remote-desktop/viewings.ts'
import { type ChannelGroup, serve } from './channel.ts'

/**
 * The window list is cut to this length without telling the phone that more exist.
 */
const MAX_WINDOWS = 256
/** The plugin behind the phone on the bench. */
const BENCH = { plugin: 'garden.test-bench', pluginName: 'Test bench' }
/** Tasks that try their work on that phone. */
export const BENCH_TASKS = 'tasks on the bench'

/** The screen of this computer, for the phone that looks at it. */
export const remoteDesktopChannels: ChannelGroup = ({ screen, store }) =>
  screen
    ? [
        serve(REMOTE_DESKTOP_CHANNEL, ([value], link) => {
          const request = parseRemoteDesktopRequest(value)
          // This runs ahead of the checks in `answer`: a phone may ask without a lease, and a
          // computer that is switched off answers with an empty list instead of a refusal.
          if (request.op === 'screens') return liveScreens(screen, store.value<string[]>(BENCH_TASKS, []))
          return answer(screen, request, link)
        }),
      ]
    : []

export interface SharedScreen {
  screen: HostScreen
  viewings: Viewings
  clipboard: ClipboardTransfers
  /** As set at the desk. */
  settings: {
    enabled: boolean
    permissions: { screenRecording: string; accessibility: string }
    video: boolean
    sound: boolean
    /** The desktop has several, and a menu of its own. */
    workspaces: boolean
  }
}

async function liveScreens({ screen, settings }: SharedScreen, taskIds: string[]) {
  const devices = settings.enabled ? await screen.devices() : []
  return {
    screens: devices.map(({ id, name, platform }) => ({ ...BENCH, id, name, platform, state: 'running', taskIds })),
  }
}

type Question = Exclude<RemoteDesktopRequest, { op: 'screens' }>

/**
 * The order of the checks is the rule here. Capabilities come first, so a phone can learn that the
 * desk has switched this off; permissions come before the recording check, so it can learn which
 * one is lacking. All that needs the screen has to stay below both refusals.
 */
async function answer(shared: SharedScreen, request: Question, { phoneId }: PhoneLink): Promise<unknown> {
  const { viewings, settings } = shared
  if (request.op === 'capabilities') return capabilities(shared)
  // Whoever leaves may always do so, and find the computer locked afterwards.
  if (request.op === 'stop') return answerViewer(shared, request, viewings.require(phoneId, request.lease))
  if (!settings.enabled) throw new Refusal('DESKTOP_DISABLED', 'Remote desktop is switched off here')
  if (request.op === 'permissions') return settings.permissions
  if (settings.permissions.screenRecording !== 'granted')
    throw new Refusal('DESKTOP_SCREEN_PERMISSION_REQUIRED', 'The system does not let the screen be recorded')
  if (request.op === 'credential') return answerUnlocker(shared, request.kind)
  // The phone's own id goes in with the lease, so the lookup depends on both. Only start gets past
  // this line, since it has no lease yet.
  if (request.op !== 'start') return answerViewer(shared, request, viewings.require(phoneId, request.lease))
  // The comparisons with true turn a flag that was left out into a plain false.
  return viewings.start({
    phoneId,
    ...(await findSubject(shared, request)),
    takeover: request.takeover === true,
    resume: request.resume === true,
    control: request.control === true,
  })
}

/** What is to be shown: a display, or a single window or device with its name. */
async function findSubject(
  { screen }: SharedScreen,
  { displayId, handoff, screen: device }: Extract<RemoteDesktopRequest, { op: 'start' }>,
): Promise<{ surfaceId: string; subject?: Subject }> {
  // A handoff wins over a device, and a device over a display. The window list is read anew,
  // because the window may have closed since the phone saw it. The test is against undefined, so
  // an id that happens to be falsy is still looked up.
  if (handoff !== undefined) {
    const window = (await screen.windows()).find(({ id }) => id === handoff)
    if (!window) throw new Refusal('DESKTOP_HANDOFF_ENDED', 'This window is gone')
    return { surfaceId: WINDOW_SURFACE + handoff, subject: { window: { app: window.app } } }
  }
  if (!device) return { surfaceId: displayId }
  // Both id and plugin must match: the right id under another plugin's name is refused as not
  // found, just like an unknown id.
  const found = (await screen.devices()).find(({ id }) => id === device.id && device.plugin === BENCH.plugin)
  if (!found) throw new Refusal('DESKTOP_SCREEN_NOT_FOUND', 'No such device screen')
  return { surfaceId: DEVICE_SURFACE + found.id, subject: { screen: { ...found, plugin: device.plugin } } }
}

/** This computer opens to a typed password alone, and says so. */
async function answerUnlocker({ screen }: SharedScreen, kind: string): Promise<unknown> {
  // A locked computer reports 'unavailable', as no credential could open it; 'prepare' likewise
  // says it is not ready. Any other kind is refused.
  if (kind === 'status') return { version: 1, state: (await screen.desk()).isLocked ? 'unavailable' : 'unlocked' }
  if (kind === 'prepare') return { version: 1, ready: false, descriptor: '' }
  throw new Refusal('CREDENTIAL_UNAVAILABLE', 'Nothing unlocks this computer but its password')
}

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
    systemAudio: true,
    backgroundViewing: true,
    handoffWindow: true,
    liveScreens: true,
    windowActions: true,
    workspaceNavigation: settings.workspaces,
    omarchyMenu: settings.workspaces,
    displayModes: true,
    resolutionRestore: true,
    viewerDisplay: true,
    viewerDisplayRestore: true,
    liveDisplaySwitch: true,
    lockOnExit: true,
    idleLock: true,
    privacyScreen: true,
    hostMute: true,
    clipboardSync: true,
    clipboardInline: true,
    clipboardContent: true,
  }
}

type ViewerRequest = Extract<RemoteDesktopRequest, { lease: string }>

async function answerViewer(shared: SharedScreen, request: ViewerRequest, viewing: Viewing): Promise<unknown> {
  const { screen, viewings, settings } = shared
  // Reads the viewing at the moment of the call, so control that was lost since the last request
  // counts at once. Cases that work the computer call it before they touch the screen.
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
      const { idleMinutes, lockOnExit } = request
      // Only wishes that were sent go in. A heartbeat without idleMinutes has no such key, which
      // differs from one set to undefined.
      const wishes = {
        ...(idleMinutes !== undefined && { idleMinutes }),
        ...(lockOnExit !== undefined && { lockOnExit }),
      }
      const shape = await viewings.heartbeat(viewing, wishes)
      // Control is read after the await, so the phone hears how things stand once the heartbeat is
      // done. The shape is added only when a device screen is shown.
      return { controlling: viewing.controlling, ...(viewing.subject.screen && { shape }) }
    }
    case 'control':
      await viewings.control(viewing, request.enabled)
      // Tells what holds now instead of repeating the wish, so the phone must go by this answer.
      return { controlling: viewing.controlling }
    case 'frame':
      // The flag is turned round: with cursorOverlay set the screen gets false, without it true.
      return screen.picture(viewing.surfaceId, !request.cursorOverlay)
    case 'input':
      return viewings.input(viewing, request.events)
    case 'offer': {
      if (!settings.video) throw new Refusal('DESKTOP_CAPTURE_PENDING', 'The screen cannot be recorded yet')
      const { sdp, attemptId = 'only', settings: wishes } = request
      // An offer without settings means 30 frames, a bitrate of 0 and no sound. Sound is checked
      // only when asked for, so a computer without it can still send video.
      const { fps = 30, bitrate = 0, audio = false } = wishes ?? {}
      if (audio && !settings.sound) throw new Refusal('DESKTOP_AUDIO_UNAVAILABLE', 'The sound cannot be recorded')
      return { sdp: await screen.sendVideo({ surfaceId: viewing.surfaceId, sdp, attemptId, fps, bitrate, audio }) }
    }
    case 'ice': {
      const { attemptId, after } = request
      const { candidates, complete } = await screen.exchangeIce(attemptId, after, request.candidates)
      // `next` is the place to go on from: after 3 with two new candidates gives 5, and the phone
      // sends that as its next `after`. With no new candidates it stays the same.
      return { attemptId, next: after + candidates.length, complete, candidates }
    }
    case 'displayModes':
      return screen.modes(viewing.surfaceId)
    case 'resolution': {
      // The id is looked up among the modes of the surface being viewed, so a mode of another
      // display is refused unless this one has the same id. Only its width and height go on from
      // here.
      const mode = (await screen.modes(viewing.surfaceId)).find(({ id }) => id === request.modeId)
      if (!mode) throw new Refusal('INVALID_REQUEST', 'No such mode')
      return changed(shared, viewing, request, { width: mode.width, height: mode.height })
    }
    case 'viewerDisplay': {
      const { width, height } = request
      return {
        ...(await changed(shared, viewing, request, { width, height })),
        viewerDisplayRequest: { width, height },
      }
    }
    case 'restoreViewerDisplay':
      // Null in place of a size asks the viewings to undo the change.
      return changed(shared, viewing, request, null)
    case 'windowAction':
      // Even the plain list of windows needs control, as this check stands before all the actions.
      requireControl()
      if (request.action === 'list') return (await screen.windows()).slice(0, MAX_WINDOWS)
      if (request.action === 'desktop') return screen.showDesktop()
      // What remains besides 'activate' belongs to work spaces, so one check covers the menu and
      // both directions. Right moves by 1, the remaining action by -1.
      if (request.action !== 'activate') {
        if (!settings.workspaces) throw new Refusal('INVALID_REQUEST', 'This desktop has no work spaces')
        if (request.action === 'omarchyMenu') return screen.openMenu(viewing.surfaceId)
        return screen.changeWorkspace(request.action === 'workspaceRight' ? 1 : -1)
      }
      if (!(await screen.activate(request.id))) throw new Refusal('NOT_FOUND', 'This window is gone')
      return null
    // Starting a presentation takes control away; ending one does not give it back here.
    case 'presentation':
      // Who only watches from the side works nothing.
      if (request.enabled) await viewings.control(viewing, false)
      return null
    case 'privacyScreen':
      requireControl()
      // Set before the await, so the wish to lock stands even if covering the screen fails.
      viewing.lockOnExit = request.lockOnExit
      await screen.cover(request.enabled)
      return { enabled: request.enabled }
    case 'hostMute':
      requireControl()
      return screen.mute(request.enabled)
    case 'clipboardSync':
      // Kept per viewing and open to a phone that only looks. It decides whether `requireSync`
      // lets later clipboard requests through.
      viewing.syncsClipboard = request.enabled
      return null
    case 'clipboardVersion':
      requireSync()
      return { version: (await screen.readClipboard()).version }
    case 'clipboardContent':
      requireControl()
      // Control is needed in any case, sync only when the request is part of it, so a single copy
      // works while the clipboards are apart.
      if (request.sync) requireSync()
      return shared.clipboard.answer(request)
    case 'clipboard': {
      requireControl()
      if (request.action === 'paste') return screen.writeClipboard(JSON.stringify({ text: request.text }))
      const { content } = await screen.readClipboard()
      // An empty clipboard passes its empty value on, while content without text gives an empty
      // string.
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
  // The resize comes first and control is dropped after it, so the flag read below is the final
  // one and overrides any of that name in the lease. `control` only keeps what the phone had: a
  // phone that was just looking gains nothing by it.
  const lease = await viewings.resize(viewing, size)
  if (!control) await viewings.control(viewing, false)
  return { ...lease, controlling: viewing.controlling, ...(keepVideo && { videoKept: true }) }
}

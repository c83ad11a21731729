/*
 * Takes a frame from a connection and hands it to whoever owns its content. Closes and revocations
 * go to the provider's handlers first; a push is then decoded, metered and looked up by channel,
 * first in the link's own table and then among the features. A push without a route goes to the
 * session mirror and afterwards to the history view, and a route marked andSessions lets it go
 * there as well. The handlers travel inside the push, so the table can be built once and hold no
 * provider of its own.
 */
import { decodeModelSpeedPayload } from 'tamber-shared/answers/model-speed'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { FILE_BROWSER_EVENT_CHANNEL } from 'tamber-shared/event-topics'
import {
  parseRemoteResourceChangedPayload,
  REMOTE_RESOURCE_CHANGED_CHANNEL,
} from 'tamber-shared/remote-resource-requests'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { PROJECT_ALIASES_CHANGED_CHANNEL } from '@/labels/projects/project-aliases'
import { SIDEBAR_PROJECT_ORDER_CHANGED_CHANNEL } from '@/labels/projects/synced-project-order'
import { systemClock } from '@/lib/clock'
import { asRecord, readName } from '@/lib/read-record'
import { featurePush, type Push, type PushRoute } from '../../link-features'
import { applyAccessRevokedFrame } from '../access-revocation'
import { applyRemoteProjectOrderPush } from '../host-project-order'
import { handlePeerLinkCloseFrame } from '../links/link-close'
import { jankMetricsEnabled, recordPushHandled } from '../metering/jank-metrics'
import { recordDeviceLinkPush } from '../metering/traffic-meter'
import {
  agentsChanged,
  botMessagesChanged,
  brumeWorkerChanged,
  dispatchCredentialSwitchOutcome,
  dispatchFileBrowserWatchEvent,
  favoritesChanged,
  projectAliasesChanged,
  remoteResourceChanged,
  subscriptionAccountsChanged,
  taskTagsChanged,
} from '../push-listeners'
import { type HistoryView, historyViews, sessionMirror } from '../session-mirror'
import { writeTaskTagCatalog } from '../task-tag-catalog'

/** What the provider itself does about a frame. */
export interface FrameHandlers {
  /**
   * Undefined and null both mean that no account is known when a project order is judged.
   */
  currentDataOwnerId?: string | null
  onAccessRevoked?: (deviceId: string) => void
  onLinkClosed?: (deviceId: string, reason: string | undefined) => void
  onProjectAliasesChanged?: (deviceId: string, ownerStamp: unknown) => void
  onProviderChanged?: (deviceId: string) => void
  onProviderShareCatalogChanged?: (deviceId: string) => void
}

/**
 * Carries the handlers of the current call to routes that live at module level.
 */
interface HandledPush extends Push {
  handlers: FrameHandlers
}

const toBotMessages: PushRoute<HandledPush> = {
  to: ({ source, channel, data }) => botMessagesChanged.emit(source, channel, data),
}

/** The link's own channels and their owners. Features name theirs; every other channel belongs to the session store. */
const PUSH_ROUTES = new Map<string, PushRoute<HandledPush>>(
  Object.entries<PushRoute<HandledPush>>({
    'local-db:task-tags:changed': {
      to: ({ source, data, handlers }) => {
        const tags = asRecord(data)?.tags
        // Taken for "none", it would take away those that are known.
        if (!Array.isArray(tags)) return
        // The catalog is written before listeners are told, so one that reads it on the event does
        // not get there first.
        writeTaskTagCatalog(handlers.currentDataOwnerId, source, tags)
        taskTagsChanged.emit(source, tags)
      },
      andSessions: true,
    },
    'subscription-accounts:changed': { to: ({ source }) => subscriptionAccountsChanged.emit(source) },
    'tamber:model-favorites:changed': { to: ({ source }) => favoritesChanged.emit(source) },
    [PROJECT_ALIASES_CHANGED_CHANNEL]: {
      to: ({ source, envelope, handlers }) => {
        // The handler gets the stamp to judge; the event after it goes out whatever the handler
        // decides.
        handlers.onProjectAliasesChanged?.(source, envelope.ownerStamp)
        projectAliasesChanged.emit(source)
      },
    },
    'tamber:provider:changed': { to: ({ source, handlers }) => handlers.onProviderChanged?.(source) },
    'tamber:model-catalog:changed': {
      to: ({ source, handlers }) => {
        // Scoped peers are left out, so their model catalog changes do not raise a share catalog
        // version.
        if (!isScopedPeer(source)) handlers.onProviderShareCatalogChanged?.(source)
      },
    },
    'tamber:agents:changed': { to: ({ source }) => agentsChanged.emit(source) },
    'tamber:brume:worker-changed': {
      to: ({ source, data }) => {
        // Without a readable lead session nobody could tell whose worker changed, so the push is
        // dropped.
        const leadSessionId = readName(asRecord(data)?.leadSessionId)
        if (leadSessionId) brumeWorkerChanged.emit(source, leadSessionId)
      },
    },
    'tamber:bot-delegation:changed': toBotMessages,
    'tamber:bot-direct-message:changed': toBotMessages,
    [REMOTE_RESOURCE_CHANGED_CHANNEL]: {
      to: ({ source, data }) => {
        // A malformed change parses to null and is dropped whole.
        const change = parseRemoteResourceChangedPayload(data)
        if (change) remoteResourceChanged.emit(source, change)
      },
    },
    [SIDEBAR_PROJECT_ORDER_CHANGED_CHANNEL]: {
      // Presence is passed apart from the value because a missing stamp and a null or undefined
      // one would look alike in ownerStamp, while the receiver treats absence as a host that does
      // not stamp.
      to: ({ source, data, envelope, handlers }) =>
        void applyRemoteProjectOrderPush(source, data, {
          controllerDataOwnerId: handlers.currentDataOwnerId ?? null,
          ownerStamp: envelope.ownerStamp,
          ownerStampPresent: Object.hasOwn(envelope, 'ownerStamp'),
        }),
    },
    [FILE_BROWSER_EVENT_CHANNEL]: { to: ({ data }) => dispatchFileBrowserWatchEvent(data) },
    'tamber:history-view-changed': { to: ({ source, data }) => viewOf(source, data)?.invalidate() },
    'tamber:history-work-patch': { to: ({ source, data }) => viewOf(source, data)?.applyWorkPatch(data) },
  }),
)

/** Every frame of every connection passes here. */
export function routeFrame(frame: DeviceLinkEnvelope, handlers: FrameHandlers): void {
  // Runs before the revocation check, so for a close with reason revoked onLinkClosed comes first
  // and onAccessRevoked second.
  const isClose = handlePeerLinkCloseFrame(frame, (deviceId, reason) => handlers.onLinkClosed?.(deviceId, reason))
  // A revocation ends the routing here, whether or not the frame names its sender; the handler
  // needs the sender's id.
  if (applyAccessRevokedFrame(frame)) {
    if (frame.src) handlers.onAccessRevoked?.(frame.src)
    return
  }
  // This envelope is the payload of the frame, with channel, its own payload and perhaps an
  // ownerStamp, not the link envelope around it.
  const envelope = asRecord(frame.payload)
  // From here on sender and channel are known to be there. A frame that fails the test is dropped
  // without an error.
  if (isClose || frame.kind !== 'push' || !frame.src || typeof envelope?.channel !== 'string') return

  const { src: source } = frame
  const { channel } = envelope
  // Decoded once, so that the meter, the routes and the session mirror work on the same data.
  const data = decodeModelSpeedPayload(channel, envelope.payload)
  recordDeviceLinkPush(channel, data)
  // Not a route: a credential switch outcome is looked for first, and the push still goes on to
  // the session mirror.
  dispatchCredentialSwitchOutcome(source, channel, data)
  // The link's own table wins if a feature names the same channel.
  const route = PUSH_ROUTES.get(channel) ?? featurePush(channel)
  route?.to({ source, channel, data, envelope, handlers })
  // A route keeps the push to itself unless it says andSessions. Favorites stop here, task tags go
  // on, and so does a channel that has no route, such as local-db:sessions:patched.
  if (route && !route.andSessions) return
  sessionMirror().applyRemotePush(source, channel, data)
  // After the mirror, so that a view which loads again does not run ahead of the store.
  followUpInHistoryView(source, channel, data)
}

/**
 * Does the same as routeFrame and, for pushes while jank metrics are on, also records how long the
 * handling took.
 */
export function routeFrameMeasured(frame: DeviceLinkEnvelope, handlers: FrameHandlers): void {
  if (frame.kind !== 'push' || !jankMetricsEnabled()) {
    routeFrame(frame, handlers)
    return
  }
  // A monotonic clock keeps a change of the wall time out of the duration.
  const startedAt = systemClock.monotonic()
  try {
    routeFrame(frame, handlers)
  } finally {
    // In a finally block, so a push whose handling throws is measured too. The channel is read
    // afresh because the frame may be malformed.
    const channel = asRecord(frame.payload)?.channel
    recordPushHandled(typeof channel === 'string' ? channel : '(unknown)', systemClock.monotonic() - startedAt)
  }
}

/**
 * Null when the data names no session or that session has no view, which lets callers use optional
 * chaining.
 */
function viewOf(deviceId: string, data: unknown): HistoryView | null {
  const sessionId = asRecord(data)?.sessionId
  return typeof sessionId === 'string' ? (historyViews().find(deviceId, sessionId) ?? null) : null
}

function followUpInHistoryView(deviceId: string, channel: string, data: unknown): void {
  if (channel === 'local-db:sessions:patched') {
    const record = asRecord(data)
    const patch = asRecord(record?.patch)
    const view = viewOf(deviceId, data)
    // Ended sessions are told apart first: a patch that carries both archived and clearedAt takes
    // this branch and does not invalidate the message window.
    if (patch?.status === 'deleted' || patch?.status === 'archived') {
      view?.setActive(false)
      view?.reset()
    } else if (typeof patch?.clearedAt === 'string' && typeof record?.sessionId === 'string') {
      // The stored messages are invalidated before the view is reset, or the view could fill
      // itself again from the old window.
      sessionMirror().invalidateSessionMessageWindow(record.sessionId, deviceId)
      view?.reset()
    }
  } else if (channel === 'local-db:messages:created' || channel === 'tamber:status-changed') {
    const view = viewOf(deviceId, data)
    // A view that is not ready is left alone by new messages and status changes.
    if (view?.getSnapshot().ready) view.invalidate()
  }
}

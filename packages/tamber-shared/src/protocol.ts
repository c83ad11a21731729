/**
 * Names and limits that both ends of a device link have to agree on: the version, capability
 * strings, channels and size limits. Capabilities and channels are plain strings whose suffix,
 * such as "-v1", is part of the name, so a changed suffix makes a different name that older peers
 * do not recognize. The sets at the end answer by exact membership.
 */
export const PROTOCOL_VERSION = 1
/**
 * 256 bytes less than 4 MiB (4,194,304).
 */
export const MAX_FRAME_BYTES = 4_194_048
export const RELAY_SOCKET_PATH = '/api/device-link/ws'
export const CONTROL_KINDS = new Set(['link-open', 'invoke'])

export const SERVER_CAPABILITY_NOTIFY = 'notify-v1'
export const SHARED_TASK_RELAY_CAPABILITY = 'shared-task-relay-v1'
export const PROVIDER_SHARE_RELAY_CAPABILITY = 'provider-share-relay-v1'
export const PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY = 'provider-share-direct-signal-v1'

export const DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT = 'reliable-transport-v1'
export const DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM = 'reliable-link-confirm-v1'
export const DEVICE_LINK_CAPABILITY_TRANSPORT_TIMEOUT_CLOSE = 'transport-timeout-close-v1'
export const DEVICE_LINK_CAPABILITY_GITHUB_READ_V1 = 'github-read-v1'
export const DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1 = 'history-view-v1'

/** Behaviours of the host that a controller says it understands. */
export const CONTROLLER_CAPABILITY_PROVIDER_LOGO_KINDS_V2 = 'provider-logo-kinds-v2'
export const CONTROLLER_CAPABILITY_SET_MODEL_EXPLICIT_PROVIDER_NULL_V1 = 'set-model-explicit-provider-null-v1'
/**
 * Not in MOBILE_CONTROLLER_CAPABILITIES, so the phone does not announce it through that list.
 */
export const CONTROLLER_CAPABILITY_MODEL_WINDOW_CONFIRMATION_V1 = 'model-window-confirmation-v1'
export const CONTROLLER_CAPABILITY_TAMBER_EVENT_BATCH_V1 = 'tamber-event-batch-v1'
export const CONTROLLER_CAPABILITY_SESSION_TEXT_SNAPSHOT_V1 = 'session-text-snapshot-v1'
export const CONTROLLER_CAPABILITY_SESSION_LIST_MESSAGES_V1 = 'session-list-messages-v1'
/**
 * Announced by the phone together with the controller capabilities, despite its different prefix.
 */
export const DEVICE_LINK_CAPABILITY_BACKGROUND_LINK_V1 = 'background-link-v1'

/** What the phone announces in link-open and in subscribe. */
export const MOBILE_CONTROLLER_CAPABILITIES = [
  CONTROLLER_CAPABILITY_PROVIDER_LOGO_KINDS_V2,
  CONTROLLER_CAPABILITY_SET_MODEL_EXPLICIT_PROVIDER_NULL_V1,
  CONTROLLER_CAPABILITY_TAMBER_EVENT_BATCH_V1,
  CONTROLLER_CAPABILITY_SESSION_TEXT_SNAPSHOT_V1,
  CONTROLLER_CAPABILITY_SESSION_LIST_MESSAGES_V1,
  DEVICE_LINK_CAPABILITY_BACKGROUND_LINK_V1,
]
/**
 * The colon belongs to the prefix: "session:1" starts with it, "sessions" does not.
 */
export const HEAVY_TOPIC_PREFIX = 'session:'

export const NOTIFY_TITLE_MAX_LENGTH = 128
export const NOTIFY_BODY_MAX_LENGTH = 512
export const NOTIFY_DEEP_LINK_MAX_LENGTH = 512
export const NOTIFY_COLLAPSE_ID_MAX_LENGTH = 64
export const NOTIFY_AVATAR_JPEG_MAX_LENGTH = 3072

export const INVOKE_TIMEOUT = 'INVOKE_TIMEOUT'
export const PLUGIN_SYNC_CHANNEL = 'device-link:plugin-sync:v1'
export const PLUGIN_SYNC_MAX_BYTES = 65_536
/**
 * Invokes and pushes have separate sets, so a channel listed for one is not thereby listed for the
 * other. The sync channel enters by its constant, which keeps this set in step when that name
 * changes.
 */
export const UNLINKED_INVOKE_CHANNELS = new Set([PLUGIN_SYNC_CHANNEL, 'device-link:skein-switch:v1'])
export const UNLINKED_PUSH_CHANNELS = new Set(['zephyn:discord-scheduler:v1'])
/** Retired: the name stays taken, nobody sends on it. */
export const RETIRED_CONTACTS_SYNC_CHANNEL = 'device-link:contacts:sync:v1'

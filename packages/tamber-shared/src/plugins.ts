/**
 * Shared constants and request shapes for plugins, with no functions: patterns for ids, size
 * limits, protocol labels, and the inputs of management actions and plugin pages. The input
 * interfaces work as lookup tables, where a member's name selects an action and its type is what
 * that action takes. They exist for the compiler only, so a value that arrives from outside still
 * has to be checked at run time.
 */
export const WISP_ID = /^[a-z0-9][a-z0-9-]{0,31}$/
/**
 * One to 128 characters, and unlike WISP_ID it may not end in a hyphen: "a-" passes there and
 * fails here, while "a-b" passes both.
 */
export const PLUGIN_NAMESPACE = /^[a-z0-9](?:[a-z0-9-]{0,126}[a-z0-9])?$/
export const WISP_README_MAX_BYTES = 262_144
export const WISP_README_MAX_IMAGES = 32

// Sealed sessions with the computer
export const PLUGIN_OAUTH_PROTOCOL_LABEL = 'zephyn-plugin-oauth-v3'
export const PLUGIN_OAUTH_TRANSCRIPT_LABEL = 'zephyn-plugin-oauth-transcript-v3'
export const PLUGIN_OAUTH_SESSION_LABEL_PREFIX = 'zephyn-plugin-oauth-session:'
export interface PluginOauthCapabilities {
  version: 1
}
/** `publicKey` is the computer's box key of the flow, `box` the sealed offer. */
export interface PluginOauthStarted {
  id: string
  publicKey: string
  box: string
  expiresAtMs: number
}

// Input handoff
export const INPUT_HANDOFF_ACTION_ID = 'input-handoff'
export const INPUT_HANDOFF_WISP_ID = 'zephyn-input-handoff'
export const INPUT_HANDOFF_MAX_CONTROLS = 16
export const INPUT_HANDOFF_MAX_TEXT = 200
export const INPUT_HANDOFF_MAX_VALUES = 16_384
export const INPUT_HANDOFF_MAX_QR_TEXT = 2_048
export const INPUT_HANDOFF_MAX_PICTURE_SIDE = 4_096
export const INPUT_HANDOFF_MAX_PICTURE_DATA = 349_528
/**
 * Lower case and without the colon, so a scheme read from URL.protocol, such as "data:", has to
 * lose its colon before it can match.
 */
export const REFUSED_LINK_SCHEMES = [
  'javascript',
  'data',
  'file',
  'content',
  'intent',
  'android-app',
  'blob',
  'about',
  'zephyn',
  'zirarivo',
  'rorazazev',
  'zqt-tamber',
]

// Plugin management: "tamber:remote-resources:invoke", action "management:" + name
export interface PluginReleaseRef {
  pluginId: string
  releaseId: string
}
export interface InstalledPluginRef {
  instanceKey: string
  approval: string
}
export interface PluginManagementInputs {
  /**
   * Record<string, never> admits an object without members, so this action takes {}.
   */
  caps: Record<string, never>
  snapshot: Record<string, never>
  detail: { pluginId: string }
  /**
   * The type ties neither `release` nor `installed` to `kind`, so the compiler accepts an install
   * without a release.
   */
  begin: {
    operationId: string
    kind: 'install' | 'uninstall'
    uiConsentVersion?: 1
    release?: PluginReleaseRef
    installed?: InstalledPluginRef
  }
  'ui-consent': {
    /**
     * Here the consent version and the installed plugin are required, while `begin` leaves both
     * optional.
     */
    operationId: string
    kind: 'approve-ui' | 'defer-ui'
    uiConsentVersion: 1
    installed: InstalledPluginRef
  }
  answer: { operationId: string; requestId: string; accepted: boolean }
  operation: { operationId: string }
}
export const PLUGIN_OPERATION_POLL_MS = 1_000

/** Each is a CSS custom property "--zephyn-<name>" of plugin and settings pages, which computers write against. */
export const PLUGIN_THEME_COLORS = ['background', 'surface', 'text', 'text-secondary', 'border', 'accent', 'danger']

// Plugin pages and cards: inputs, each with `pageId`
export interface PluginPageInputs {
  'answer-directory': { requestId: string; path: string | null }
  'answer-model-picker': { requestId: string; route: object | null }
  'preview:fetch': { intentId: string; url: string; offset: number; revision?: string }
  'media:fetch': { intentId: string; offset: number }
}

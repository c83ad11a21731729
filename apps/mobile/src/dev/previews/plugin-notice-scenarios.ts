/*
 * Holds a table of named plugin situations, each written only as its difference from a healthy
 * plugin that is at rest. The preview steps through the names by index and asks for one scenario
 * by name. The scene then lays the usage and management parts over its own complete defaults, so a
 * field that is left out here means the normal value.
 */
import type { PluginManagementState } from '@/plugins/management/management-controller'
import type { settingsNoticeOf } from '@/plugins/screen/settings/settings-failures'

/** How a plugin and its computer stand. Nothing named: it can be used. */
export interface PluginNoticeScenario {
  /**
   * Only 'offline' also makes the scene treat the computer as offline; the other two leave it
   * online.
   */
  reading?: 'offline' | 'loadFailed' | 'loading'
  isOff?: boolean
  /** What the computer says of its use, beside what it says of every plugin. */
  usage?: Record<string, unknown>
  /**
   * Spread over the scene's resting state, so { outcome: 'failed' } leaves the computer online and
   * the capability supported.
   */
  management?: Partial<PluginManagementState>
  /** The details of the plugin could not be read when something was to be done with it. */
  isUnread?: boolean
  /**
   * Shows an update notice whose button does nothing.
   */
  hasUpdate?: boolean
  /** A failure of its settings, which are open then. */
  settings?: Parameters<typeof settingsNoticeOf>
}

/**
 * Always gives both lists, because the scene replaces the whole default setup object with this
 * one. Names come last in the spread: { missing: ['Workspace key'] } replaces the empty missing
 * list, and expired stays [].
 */
const setup = (state: string, names: object = {}) => ({ setup: { state, missing: [], expired: [], ...names } })
/**
 * The code goes in twice, as the first and the last argument of settingsNoticeOf, where the other
 * settings scenarios pass null last.
 */
const signIn = (code: string): PluginNoticeScenario => ({ settings: [code, 'operation', false, code] })
const FUSED = { runtimeIssue: 'fused' }
/**
 * A receipt that waits for the user's consent. Its operationId is the same as the one in the
 * confirmation scenario, so state and receipt speak of one operation.
 */
const CONSENT: PluginManagementState['receipt'] = {
  ...{ operationId: 'qa-operation', phase: 'confirmation' },
  consent: {
    ...{ requestId: 'qa-consent', initiator: 'user', origin: 'market', trust: 'reviewed' },
    facts: {
      ...{ kind: 'install', wispId: 'qa-settings', name: 'Settings Playground', version: '2.0.0' },
      permissions: [{ key: 'host', kind: 'network', labelKey: 'network', labelArgs: { hosts: 'qa.example' } }],
    },
  },
}

/**
 * The order of the entries is the order in which the preview steps through them. Keys with a
 * hyphen put two conditions together, to show which notices stand side by side.
 */
const SCENARIOS: Record<string, PluginNoticeScenario> = {
  ready: {},
  disabled: { isOff: true },
  loading: { reading: 'loading' },
  setupRequired: { usage: setup('required', { missing: ['Workspace key'] }) },
  setupRequiredFallback: { usage: setup('required') },
  setupExpired: { usage: setup('required', { expired: ['Test account one'] }) },
  setupUnknown: { usage: setup('unknown') },
  crashed: { usage: { runtimeIssue: 'crashed' } },
  offline: { reading: 'offline' },
  loadFailed: { reading: 'loadFailed' },
  retired: { usage: { retired: true } },
  approvalRequired: { usage: { approvalRequired: true } },
  builtinRecovery: { usage: { approvalRequired: true, builtin: true } },
  fused: { usage: FUSED },
  managementRunning: { management: { outcome: 'running' } },
  managementUnknown: { management: { outcome: 'unknown' } },
  managementFailed: { management: { outcome: 'failed', errorCode: 'PLUGIN_INSTALL_CHANGED' } },
  managementUnsupported: { management: { capability: 'unsupported' } },
  managementReadFailed: { isUnread: true },
  'offline-managementUnknown': { reading: 'offline', management: { outcome: 'unknown', online: false } },
  'loadFailed-managementRunning': { reading: 'loadFailed', management: { outcome: 'running' } },
  'fused-managementFailed': { usage: FUSED, management: { outcome: 'failed' } },
  managementUnknownUnsupported: { management: { outcome: 'unknown', capability: 'unsupported' } },
  settingsLoadFailed: { settings: ['QA_ONLY', 'load', false, null] },
  settingsReadFailed: { settings: ['QA_ONLY', 'read', false, null] },
  settingsOperationFailed: { settings: ['QA_ONLY', 'operation', false, null] },
  settingsResultUnknown: { settings: ['QA_ONLY', 'unknown', false, null] },
  settingsAuthorization: signIn('QA_ONLY'),
  settingsComputerCallback: signIn('PLUGIN_OAUTH_CALLBACK_UNSUPPORTED'),
  settingsUpdateRequired: signIn('PLUGIN_OAUTH_UPDATE_REQUIRED'),
  pluginNotice: { hasUpdate: true },
  managementCancelled: { management: { outcome: 'cancelled' } },
  managementSucceeded: { management: { outcome: 'succeeded' } },
  managementSucceededReadFailed: { management: { outcome: 'succeeded' }, isUnread: true },
  confirmation: { management: { outcome: 'confirmation', operationId: 'qa-operation', receipt: CONSENT } },
}

/**
 * Object.keys keeps the order of insertion for names like these, so 'ready' has index 0, where the
 * preview begins when the address names no known scenario.
 */
export const PLUGIN_NOTICE_SCENARIOS = Object.keys(SCENARIOS)
/**
 * An unlisted name gives {}, which shows the same as 'ready'.
 */
export const noticeScenario = (name: string): PluginNoticeScenario => SCENARIOS[name] ?? {}

/*
 * Sends plugin management requests to one computer over the device link and turns the replies into
 * parsed values or coded errors. The returned methods end up in one request function, which bounds
 * the input, checks that the asker still counts, invokes the remote action and parses the result.
 * Requests that change something are marked as starting, so that a failure after sending says that
 * the outcome is unknown. Callers rely on that mark to tell "not done" from "perhaps done".
 */
import { isBoundedPluginResponse } from 'tamber-shared/plugin-records/bounded-answer'
import {
  type InstalledPlugin,
  type PluginManagementDetail,
  type PluginManagementReceipt,
  type PluginManagementSnapshot,
  parsePluginManagementDetail,
  parsePluginManagementReceipt,
  parsePluginManagementSnapshot,
  pluginApprovalToken,
} from 'tamber-shared/plugin-records/management'
import { PLUGIN_COLLECTION } from 'tamber-shared/plugin-records/surfaces'
import type { PluginManagementInputs } from 'tamber-shared/plugins'
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { asRecord, readName } from '@/lib/read-record'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { describeClient } from '@/resources/remote-resource-client'

/**
 * Counted in UTF-8 bytes of the JSON text, not in characters. Exactly 65,536 bytes still pass.
 */
const MAX_INPUT_BYTES = 65_536
const MAX_OPERATION_ID = 128

/** `outcomeUnknown`: the computer may have done it all the same. */
export class PluginManagementRequestError extends CodedError {
  /**
   * False means that the request certainly had no effect through this call, or was one that only
   * reads. Callers may then treat an operation as failed instead of asking after it.
   */
  readonly outcomeUnknown: boolean

  constructor(code: string, outcomeUnknown = false) {
    super(code)
    this.outcomeUnknown = outcomeUnknown
  }
}

/**
 * Gives one string for any thrown value: the code of this module's own error, else a remote error
 * code, else the plain message. Comparisons such as the one with 'NOT_FOUND' depend on this order.
 */
export const pluginManagementErrorCode = (error: unknown): string =>
  error instanceof PluginManagementRequestError ? error.code : (remoteErrorCode(error) ?? errorMessage(error))

/**
 * `installed` on an install makes it an update. The other kinds can't exist without an installed
 * plugin, which the cast in begin relies on.
 */
export type PluginOperation = { operationId: string; uiConsentVersion?: 1 } & (
  | { kind: 'install'; detail: PluginManagementDetail; installed?: InstalledPlugin }
  | { kind: 'uninstall' | 'approve-ui' | 'defer-ui'; installed: InstalledPlugin }
)
interface ClientOptions {
  invoke: DeviceInvoke
  deviceId: string
  /** False once nobody wants the answers any more. */
  isCurrent?: () => boolean
}
interface RequestMarks {
  /** It may have an effect on the computer. */
  starts?: boolean
  /** Asked right before the request leaves. */
  check?: () => boolean
}
export type PluginManagementClient = ReturnType<typeof createPluginManagementClient>

/** Reads and changes the plugins of one computer, for the account that is signed in now. */
export function createPluginManagementClient({ invoke, deviceId, isCurrent = () => true }: ClientOptions) {
  // Taken once, when the client is made. Later checks compare against this owner, so a client made
  // for one account doesn't start to serve the next one.
  const owner = getMobileAuthOwner()
  const isOwnCurrent = () => !owner.switching && isMobileAuthOwnerCurrent(owner) && isCurrent()

  // Every method of the client passes through here. `read` turns the raw result into a typed one,
  // and what it throws is treated like any other failure of the request.
  async function request<Name extends keyof PluginManagementInputs | 'caps', Result>(
    name: Name,
    input: PluginManagementInputs[Name],
    read: (result: unknown) => Result,
    { starts = false, check = () => true }: RequestMarks = {},
  ): Promise<Result> {
    if (!isBoundedPluginResponse(input)) throw new PluginManagementRequestError('INVALID_INPUT')
    // The length is measured after encoding because one character may take several bytes: 'é' has
    // length 1 but counts as 2.
    if (new TextEncoder().encode(JSON.stringify(input)).length > MAX_INPUT_BYTES)
      throw new PluginManagementRequestError('INPUT_TOO_LARGE')
    // Called below before anything is built, and also handed to invoke, since the account or the
    // subject may change while the request waits. Its errors keep `outcomeUnknown` false: a
    // request stopped here never left.
    const preSend = () => {
      if (isScopedPeer(deviceId)) throw new PluginManagementRequestError('PLUGIN_MANAGEMENT_OWNER_ONLY')
      if (!isOwnCurrent() || !check()) throw new PluginManagementRequestError('PLUGIN_MANAGEMENT_STALE')
    }
    preSend()
    const call = {
      client: describeClient('', []),
      collectionId: PLUGIN_COLLECTION,
      actionId: `management:${name}`,
      input,
    }
    try {
      // The reply is checked for size and shape only after the owner check, so an answer for an
      // earlier account is not even read. `check` is left out here on purpose of the rule below:
      // it speaks of the state before sending.
      const reply = await invoke(deviceId, REMOTE_RESOURCE_INVOKE_CHANNEL, [call], { preSend })
      // By now the plugin may have changed, through this very request: only who asked counts.
      if (!isOwnCurrent()) throw new PluginManagementRequestError('PLUGIN_MANAGEMENT_STALE', starts)
      const answer = isBoundedPluginResponse(reply) ? asRecord(reply) : null
      // An own `result` key is required, though its value may be null or undefined; judging that
      // is up to `read`.
      if (!answer || !Object.hasOwn(answer, 'result')) throw new Error('INVALID_RESPONSE')
      return read(answer.result)
    } catch (error) {
      // Errors made here already carry the right mark. Wrapping them again would turn a stale
      // request that never left into one with an unknown outcome.
      if (error instanceof PluginManagementRequestError) throw error
      // Whatever else goes wrong takes its mark from `starts`: a lost link during begin gives
      // true, during snapshot false. An unreadable reply to begin gives true as well, since the
      // computer had answered something.
      throw new PluginManagementRequestError(pluginManagementErrorCode(error), starts)
    }
  }

  // Shared by all calls that are answered with a receipt. The checked id goes to the parser too,
  // so the receipt is read against the operation that was asked about.
  function receipt<Name extends 'begin' | 'ui-consent' | 'answer' | 'operation'>(
    name: Name,
    input: PluginManagementInputs[Name],
    marks?: RequestMarks,
  ): Promise<PluginManagementReceipt> {
    const { operationId } = input
    const id = readName(operationId, MAX_OPERATION_ID)
    // Rejects instead of throwing, so callers that only handle the promise also see a bad id.
    // Nothing has been sent by then.
    if (!id || id.includes('\0')) return Promise.reject(new PluginManagementRequestError('INVALID_INPUT'))
    return request(name, input, (result) => parsePluginManagementReceipt(result, id), marks)
  }

  return {
    isCurrent: isOwnCurrent,
    /** A computer that refuses the question is one that can't be managed from here. */
    async capability(): Promise<'supported' | 'unsupported'> {
      try {
        return await request('caps', {}, (result) => (asRecord(result)?.version === 1 ? 'supported' : 'unsupported'))
      } catch (error) {
        const code = pluginManagementErrorCode(error)
        // Codes that start with PLUGIN_MANAGEMENT_, such as a stale owner, and errors that recover
        // by themselves say nothing about what the computer can do. They are thrown on, like
        // DEVICE_OFFLINE, so that a passing failure is not taken for 'unsupported'.
        const isAnswer = !/^PLUGIN_MANAGEMENT_/.test(code) && !isAutoRecoveringRemoteError(new Error(code))
        if (isAnswer && code !== 'DEVICE_OFFLINE') return 'unsupported'
        throw error
      }
    },
    snapshot: (): Promise<PluginManagementSnapshot> => request('snapshot', {}, parsePluginManagementSnapshot),
    detail: (pluginId: string): Promise<PluginManagementDetail> =>
      request('detail', { pluginId }, parsePluginManagementDetail),
    begin(operation: PluginOperation, check: () => boolean): Promise<PluginManagementReceipt> {
      const { operationId, kind, installed, uiConsentVersion } = operation
      // Only the key and the approval token travel, not the whole record. For a fresh install
      // `ref` is undefined and the field is left out of the input.
      const ref = installed && { instanceKey: installed.instanceKey, approval: pluginApprovalToken(installed) }
      const marks = { starts: true, check }
      // Decisions on the UI have an action of their own and always send version 1, whatever the
      // operation holds. Both kinds require `installed`, so `ref` is set here.
      if (kind === 'approve-ui' || kind === 'defer-ui')
        return receipt(
          'ui-consent',
          { operationId, kind, uiConsentVersion: 1, installed: ref as NonNullable<typeof ref> },
          marks,
        )
      // False for an uninstall, and spreading false adds no key. An install therefore sends
      // `release`, an update `release` and `installed`, an uninstall `installed` alone.
      const release = kind === 'install' && {
        pluginId: operation.detail.pluginId,
        releaseId: operation.detail.releaseId,
      }
      return receipt(
        'begin',
        {
          ...{ operationId, kind, ...(uiConsentVersion && { uiConsentVersion }) },
          ...(release && { release }),
          ...(ref && { installed: ref }),
        },
        marks,
      )
    },
    operation: (operationId: string): Promise<PluginManagementReceipt> => receipt('operation', { operationId }),
    /** The user's word on what a plugin wants. */
    answer: (operationId: string, requestId: string, accepted: boolean): Promise<PluginManagementReceipt> =>
      receipt('answer', { operationId, requestId, accepted }, { starts: true }),
  }
}

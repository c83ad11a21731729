/*
 * Stores one JSON object per account, mapping a computer's id to the id of its unfinished
 * operation. Reading, keeping and clearing share one serial queue, because `keep` rewrites the
 * whole object and two overlapping rewrites could lose an entry.
 */
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { asRecord, parseJson, readName } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { UnfinishedOperation } from './management-controller'

const KEY_PREFIX = 'zephyn.mobile.pluginOperations.v1.'
const inTurn = createSerialQueue()

/** Which operation each computer was last asked for and had not finished, by the account that asked. */
export function unfinishedOperationOf(deviceId: string): UnfinishedOperation {
  // Fixed when this object is made, so a later change of account does not redirect its writes.
  const key = KEY_PREFIX + getMobileAuthOwner().accountKey
  const readAll = async () => ({ ...asRecord(parseJson((await keyValueStore.getItem(key)) ?? '')) })
  return {
    read: () => inTurn(async () => readName((await readAll())[deviceId], 128)),
    keep(operationId) {
      inTurn(async () => {
        // An empty `operationId` writes back only the others, which forgets this computer's entry.
        const { [deviceId]: _, ...others } = await readAll()
        await keyValueStore.setItem(key, JSON.stringify(operationId ? { ...others, [deviceId]: operationId } : others))
      }).catch(() => undefined)
    },
  }
}

export const clearUnfinishedPluginOperations = (accountKey: string): Promise<void> =>
  inTurn(() => keyValueStore.removeItem(KEY_PREFIX + accountKey))

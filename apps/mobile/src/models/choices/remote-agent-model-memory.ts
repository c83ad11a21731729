/*
 * Keeps one set of stored choices per account and hands out one memory object per computer. Such
 * an object holds no choices itself: each call looks up the signed-in account and passes on to its
 * memory, so it stays right after a change of account.
 */
import { getMobileAuthOwner, mobileAuthOwner } from '@/auth/auth-owner'
import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { ModelMemory } from './model-memory'
import { StoredChoices } from './stored-choices'

const KEY = 'zqtm:remoteAgentModelMemory:v1'
const accounts = new Map<string, StoredChoices>()
const memories = new Map<string, Required<ModelMemory>>()

/** How models of other computers come back, for the account that is signed in. */
function choicesOfAccount({ accountKey } = getMobileAuthOwner()): StoredChoices {
  const known = accounts.get(accountKey)
  if (known) return known
  // Encoding keeps a colon in an account key from looking like the separator: a:b gives a%3Ab. An
  // empty account key uses the bare storage key.
  const choices = new StoredChoices(keyValueStore, accountKey ? `${KEY}:${encodeURIComponent(accountKey)}` : KEY)
  accounts.set(accountKey, choices)
  return choices
}

export const hydrateRemoteAgentModelMemory = (): Promise<void> => choicesOfAccount().hydrate()

/** The same object for a computer each time; whose choices it has is decided at every call. */
export function remoteAgentModelMemoryFor(deviceId: string): Required<ModelMemory> {
  const known = memories.get(deviceId)
  if (known) return known
  const now = () => choicesOfAccount().memoryOf(deviceId)
  const memory: Required<ModelMemory> = {
    getEffort: (...model) => now().getEffort(...model),
    setEffort: (...choice) => now().setEffort(...choice),
    clearEffort: (...model) => now().clearEffort(...model),
    getFast: (...model) => now().getFast(...model),
    setFast: (...choice) => now().setFast(...choice),
    clearFast: (...model) => now().clearFast(...model),
  }
  memories.set(deviceId, memory)
  return memory
}

export const useRemoteAgentModelMemoryVersion = (): number => {
  const owner = useStore(mobileAuthOwner)
  // Follows the owner first, so that a change of account also moves the subscription to that
  // account's version.
  return useStore(choicesOfAccount(owner).version)
}

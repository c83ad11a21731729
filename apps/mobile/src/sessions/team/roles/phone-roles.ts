/*
 * Keeps a computer's worker memory in the phone's key-value store, as one JSON record per account
 * and computer. Remembering reads the record, applies the mutation in memory and writes the whole
 * record back.
 */
import { type BrumeWorkerRolesMutation, withRememberedBrumeRole } from 'tamber-shared/team/worker-roles'
import { parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { phoneRolesKey } from './phone-roles-storage'
import { type BrumeHostMemory, parseBrumeHostMemory } from './worker-roles'

/**
 * Shared by all computers, so one read-change-write ends before the next begins; two overlapping
 * ones would each start from the same record and lose a change.
 */
const inTurn = createSerialQueue()

const NOTHING: BrumeHostMemory = parseBrumeHostMemory({ roles: [] })

export async function readPhoneRoles(deviceId: string): Promise<BrumeHostMemory> {
  const stored = parseJson((await keyValueStore.getItem(phoneRolesKey(deviceId)).catch(() => null)) ?? '')
  try {
    // A record the parser rejects reads as empty instead of failing the caller, and the next
    // remembered role then replaces it.
    return stored ? parseBrumeHostMemory(stored) : NOTHING
  } catch {
    return NOTHING
  }
}

export function rememberRoleOnPhone(deviceId: string, mutation: BrumeWorkerRolesMutation): Promise<void> {
  const key = phoneRolesKey(deviceId)
  return inTurn(async () => {
    const memory = await readPhoneRoles(deviceId)
    await keyValueStore.setItem(key, JSON.stringify(asHostRecord(withMutation(memory, mutation))))
  })
}

export function withMutation({ entries, prefs }: BrumeHostMemory, mutation: BrumeWorkerRolesMutation): BrumeHostMemory {
  const roles = withRememberedBrumeRole(entries, mutation)
  // Forgetting a role, or a mutation without a choice, leaves the creation preferences as they
  // were.
  if (mutation.kind === 'forget' || !mutation.choice) return { entries: roles, prefs }
  const { agent, agentModel } = mutation.choice
  return {
    entries: roles,
    prefs: {
      lastAgent: agent,
      agents: { ...prefs.agents, ...(agentModel && { [agent]: agentModel }) },
      workerPermissionMode: mutation.permission ?? prefs.workerPermissionMode,
    },
  }
}

/**
 * The reverse of parseBrumeHostMemory: lastAgent goes back to defaults.agent and
 * workerPermissionMode to defaults.permission, so the next read understands what was written.
 */
const asHostRecord = ({ entries, prefs }: BrumeHostMemory) => ({
  roles: entries,
  defaults: { agent: prefs.lastAgent, permission: prefs.workerPermissionMode, agents: prefs.agents },
})

/*
 * Keeps the choices of the last new tasks as four JSON texts under separate keys: one common to
 * the phone, three that belong to the signed-in account. A read or save notes the account when it
 * is called, then waits its turn in a queue and loads the four parts together. A save lays its
 * update over what it has just loaded and writes the parts whose text has changed. The merge is a
 * pure function that a screen can also apply to what it holds, so both follow the same rules.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { asRecord, parseJson, readOneOf, readText, readTrimmed } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { KeyValueStore } from '@/platform/storage/key-value-store-types'

/** An agent on another computer that works for tasks of this one. */
export interface RemoteAgentPick {
  deviceId: string
  agentKind: AgentKind
  model: string
  providerId: string | null
  effort: string
  fastMode: FastMode
}
type ByAgent<Value> = Partial<Record<AgentKind, Value>>

/** What was chosen for the last new tasks. */
export interface NewSessionPreferences {
  agentKind: AgentKind | null
  workspaceKind: 'project' | 'dialogue' | null
  device: { deviceId: string; name: string } | null
  /**
   * Plain strings, since a stored mode may be one that is no longer known; chooseRuntime accepts
   * those on its own list.
   */
  permissionModeByAgent: ByAgent<string>
  /** These three belong to the account. */
  workingDirByDevice: Record<string, string>
  /**
   * The outer key is the computer of the task, the inner one the agent; the pick itself names the
   * computer where that agent runs.
   */
  remoteAgentByDevice: Record<string, ByAgent<RemoteAgentPick>>
  /** It was asked once whether agents may do everything, and said yes. */
  hasConfirmedFullAccess: boolean
}
/**
 * A field left out changes nothing. A null pick forgets the remote agent, and the confirmation can
 * only be given here, not taken back.
 */
export interface NewSessionPreferencesUpdate {
  agentKind?: AgentKind
  workspaceKind?: 'project' | 'dialogue'
  device?: { deviceId: string; name: string }
  permissionModeForAgent?: { agentKind: AgentKind; mode: string }
  workingDirForDevice?: { deviceId: string; workingDir: string }
  remoteAgentForDevice?: { deviceId: string; agentKind: AgentKind; pick: RemoteAgentPick | null }
  hasConfirmedFullAccess?: true
}

/**
 * The shared part lies under this key itself and the account's parts under keys that begin with
 * it, so another value would leave everything stored so far unread.
 */
const KEY = 'zqt-tamber.mobile.new-session.preferences.v1'
const WORKSPACE_KINDS = ['project', 'dialogue'] as const

/** Planning is for one task, never for the next ones. */
const rememberedMode = (value: unknown): string | null => {
  const mode = readTrimmed(value)
  return mode === 'plan' ? null : mode
}

/**
 * Goes through the known agents, not the stored keys, so an entry for an unknown agent falls away,
 * as does one that its reader turns down with null.
 */
function byAgent<Value>(value: unknown, read: (entry: unknown, agentKind: AgentKind) => Value | null): ByAgent<Value> {
  const record = asRecord(value) ?? {}
  const entries = AGENT_KINDS.map((kind) => [kind, read(record[kind], kind)] as const)
  return Object.fromEntries(entries.filter(([, entry]) => entry !== null)) as ByAgent<Value>
}
/**
 * Device ids are trimmed and blank ones dropped. If two ids differ only in outer spaces, the later
 * entry wins.
 */
function byDevice<Value>(value: unknown, read: (entry: unknown) => Value | null): Record<string, Value> {
  const entries = Object.entries(asRecord(value) ?? {}).flatMap(([id, entry]) => {
    const kept = read(entry)
    return id.trim() && kept !== null ? [[id.trim(), kept] as const] : []
  })
  return Object.fromEntries(entries)
}
/**
 * A pick without a computer or a model is of no use and is dropped whole. The agent comes from the
 * key it was stored under, not from the record.
 */
function readPick(value: unknown, agentKind: AgentKind): RemoteAgentPick | null {
  const record = asRecord(value)
  const deviceId = readTrimmed(record?.deviceId)
  const model = readTrimmed(record?.model)
  if (!record || !deviceId || !model) return null
  // Speed is true, false or 'ultrafast'; any other stored value becomes false.
  const fastMode = record.fastMode === 'ultrafast' ? 'ultrafast' : record.fastMode === true
  const effort = readText(record.effort) ?? ''
  return { deviceId, agentKind, model, providerId: readTrimmed(record.providerId), effort, fastMode }
}

/**
 * How each part is read and written. The reader gets null for a text that is missing or unreadable
 * and must then give empty values; the parts share no field, so load can merge them in any order.
 * A null suffix marks the part that does not depend on the account.
 */
const PARTS = {
  shared: {
    suffix: null,
    read(value: unknown) {
      const record = asRecord(value)
      const deviceId = readTrimmed(record?.deviceId)
      return {
        agentKind: readOneOf(record?.agentKind, AGENT_KINDS),
        workspaceKind: readOneOf(record?.workspaceKind, WORKSPACE_KINDS),
        device: deviceId ? { deviceId, name: readTrimmed(record?.deviceName) ?? deviceId } : null,
        permissionModeByAgent: byAgent(record?.permissionModeByAgent, rememberedMode),
      }
    },
    write: ({ agentKind, workspaceKind, device, permissionModeByAgent }: NewSessionPreferences): unknown => ({
      ...(agentKind && { agentKind }),
      ...(workspaceKind && { workspaceKind }),
      ...(device && { deviceId: device.deviceId, deviceName: device.name }),
      ...(Object.keys(permissionModeByAgent).length > 0 && { permissionModeByAgent }),
    }),
  },
  folders: {
    suffix: 'working-directories',
    // Trimming only tests for a blank path here; the path is kept as it was stored, outer spaces
    // included.
    read: (value: unknown) => ({
      workingDirByDevice: byDevice(value, (path) => (readTrimmed(path) ? (path as string) : null)),
    }),
    write: ({ workingDirByDevice }: NewSessionPreferences): unknown => workingDirByDevice,
  },
  remoteAgents: {
    suffix: 'remote-agents',
    read: (value: unknown) => ({
      remoteAgentByDevice: byDevice(value, (picks) => {
        // A computer left without a valid pick is dropped too, as withNewChoice does when the last
        // pick is removed.
        const kept = byAgent(picks, readPick)
        return Object.keys(kept).length > 0 ? kept : null
      }),
    }),
    write: ({ remoteAgentByDevice }: NewSessionPreferences): unknown => remoteAgentByDevice,
  },
  fullAccess: {
    suffix: 'full-access',
    read: (value: unknown) => ({ hasConfirmedFullAccess: value === true }),
    write: ({ hasConfirmedFullAccess }: NewSessionPreferences): unknown => hasConfirmedFullAccess,
  },
} as const
type Part = keyof typeof PARTS
const PART_NAMES = Object.keys(PARTS) as Part[]

/**
 * Null when a part belongs to an account and nobody is signed in: such a part then reads as empty
 * and is not written.
 */
function keyOf(part: Part, { accountKey }: MobileAuthOwner): string | null {
  const { suffix } = PARTS[part]
  if (!suffix) return KEY
  return accountKey ? `${KEY}.${suffix}.${encodeURIComponent(accountKey)}` : null
}

/**
 * Gives a new object and leaves the held one as it is, which the hook needs because it passes
 * React state. A blank device, folder or mode keeps what was held, and so does 'plan': with 'ask'
 * held for pi, an update to 'plan' leaves 'ask'.
 */
export function withNewChoice(held: NewSessionPreferences, update: NewSessionPreferencesUpdate): NewSessionPreferences {
  const { device, permissionModeForAgent: mode, workingDirForDevice: folder, remoteAgentForDevice: agent } = update
  // The trimmed device id, or something falsy if the folder or the id is blank: ' desk ' with
  // '/garden' is filed under 'desk'.
  const folderDevice = folder?.workingDir.trim() && folder.deviceId.trim()
  // Copied because the delete below would otherwise change the held object.
  const picks = { ...held.remoteAgentByDevice }
  if (agent?.deviceId.trim()) {
    const { [agent.agentKind]: _, ...others } = picks[agent.deviceId] ?? {}
    // Taken out first and put back only if a pick remains: { desk: { codex } } with a null pick
    // for codex loses 'desk' altogether.
    delete picks[agent.deviceId]
    const next: ByAgent<RemoteAgentPick> = agent.pick ? { ...others, [agent.agentKind]: agent.pick } : others
    if (Object.keys(next).length > 0) picks[agent.deviceId] = next
  }
  return {
    agentKind: update.agentKind ?? held.agentKind,
    workspaceKind: update.workspaceKind ?? held.workspaceKind,
    device: device?.deviceId.trim() ? device : held.device,
    permissionModeByAgent: {
      ...held.permissionModeByAgent,
      ...(mode && rememberedMode(mode.mode) && { [mode.agentKind]: mode.mode }),
    },
    workingDirByDevice: {
      ...held.workingDirByDevice,
      ...(folder && folderDevice && { [folderDevice]: folder.workingDir }),
    },
    remoteAgentByDevice: picks,
    hasConfirmedFullAccess: update.hasConfirmedFullAccess ?? held.hasConfirmedFullAccess,
  }
}

export function createNewSessionPreferences(store: Pick<KeyValueStore, 'getItem' | 'setItem' | 'removeItem'>) {
  // A save loads, merges and writes with waits in between. Without the queue, two saves could load
  // the same state and the later write would undo the earlier choice.
  const enqueue = createSerialQueue()

  async function load(owner: MobileAuthOwner) {
    const unread = new Set<Part>()
    const parts = await Promise.all(
      PART_NAMES.map(async (part) => {
        const key = keyOf(part, owner)
        // A failed read is noted and gives undefined, so the part is read as empty and the others
        // still load.
        const text = key && (await store.getItem(key).catch(() => void unread.add(part)))
        return PARTS[part].read(text ? parseJson(text) : null)
      }),
    )
    return { preferences: Object.assign({}, ...parts) as NewSessionPreferences, unread }
  }

  return {
    /** Never fails: what cannot be read was never chosen. */
    readNewSessionPreferences(): Promise<NewSessionPreferences> {
      const owner = getMobileAuthOwner()
      return enqueue(async () => (await load(owner)).preferences)
    },
    saveNewSessionPreferences(update: NewSessionPreferencesUpdate): Promise<void> {
      // Taken before the wait in the queue, so a choice is filed under the account that made it
      // even if another signs in meanwhile.
      const owner = getMobileAuthOwner()
      return enqueue(async () => {
        // Loaded anew for every save, so that it builds on the saves that went before it in the
        // queue.
        const { preferences, unread } = await load(owner)
        const next = withNewChoice(preferences, update)
        for (const part of PART_NAMES) {
          const key = keyOf(part, owner)
          const text = JSON.stringify(PARTS[part].write(next))
          // Both sides pass through the same writer, so equal texts mean that the update did not
          // touch this part: a new agentKind alone rewrites just the shared part.
          const isSame = text === JSON.stringify(PARTS[part].write(preferences))
          // What could not be read would be lost under what is written.
          if (!key || isSame || unread.has(part) || (PARTS[part].suffix && !isMobileAuthOwnerCurrent(owner))) continue
          // The account is checked again for each part because the writes before it take time; the
          // shared part is written regardless. A failed write is swallowed, so the remaining parts
          // still get their turn.
          await store.setItem(key, text).catch(() => undefined)
        }
      })
    },
  }
}

export const { readNewSessionPreferences, saveNewSessionPreferences } = createNewSessionPreferences(keyValueStore)

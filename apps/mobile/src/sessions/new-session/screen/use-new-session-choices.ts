/*
 * Works out what a new task will run with, from the user's own choices, the stored preferences and
 * what the computer reports. Only the choices are held as state; computer, workspace and runtime
 * are derived again on each render, in that order, since the later ones need the computer's id.
 * The result goes out as one draft, together with the functions that change it. Those functions
 * read the derived values through a ref, so they keep their identity between renders.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import { useRemoteProjectAliases } from '@/device-link/provider/remote-project-aliases'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useAgentCapabilities } from '@/models/catalog/use-agent-capabilities'
import {
  draftModelMemoryFor,
  hydrateDraftModelMemory,
  useDraftModelMemoryVersion,
} from '@/models/choices/draft-model-memory'
import { useDeviceProviders } from '@/models/providers/use-device-providers'
import { useRemoteHomeSessions } from '../../store/use-session-store'
import type { BrumeWorkerForm } from '../../team/actions/worker-fields'
import type { CreationRecord } from '../creation/creation-records'
import type { NewSessionDraft } from '../draft/new-session-draft'
import { useNewSessionPreferences } from '../draft/use-new-session-preferences'
import { type ChosenByUser, chooseRuntime, isRuntimeSettled, type KnownComputer } from '../runtime/choose-runtime'
import { chooseComputer, chooseWorkspace, type Workspace } from '../runtime/choose-workplace'
import { useHostDefaults } from '../runtime/host-defaults'
import { buildRecentWorkspaceOptions } from '../runtime/recent-workspaces'
import { useComputers } from '../runtime/use-computers'
import { useRememberedAgents } from '../runtime/use-remembered-agents'
import { useSteadyWorkspaces } from '../runtime/use-steady-workspaces'
import type { NewSessionParams } from './new-session-params'

/**
 * An absent field means that the user has not decided, which leaves it to the derivation below.
 */
interface Chosen extends Omit<ChosenByUser, 'isRuntimeFromElsewhere'> {
  device?: { deviceId: string; name: string }
  /** The computer that was chosen when the model was. */
  runtimeFor?: string
  workspace?: Workspace
  team?: BrumeWorkerForm | null
}

/** A text that comes back brings its choices along: they stand like the user's own. */
function chosenBefore(
  recovering: CreationRecord | null,
  { deviceId, deviceName, workingDir }: NewSessionParams,
): Chosen {
  // An empty workingDir adds no workspace, so the folder stays open to a proposal. A deviceId of
  // 'desk' without a name is shown as 'desk'.
  if (!recovering) {
    const device = deviceId ? { device: { deviceId, name: deviceName || deviceId } } : {}
    return { ...device, ...(workingDir && { workspace: { workspaceKind: 'project', workingDir } }) }
  }
  const { creation } = recovering
  // An edit made after the text came back goes before what was first sent, for the computer here
  // and for the draft below.
  const device = creation.edited?.device ?? { deviceId: recovering.deviceId, name: creation.deviceName }
  const {
    workspaceKind,
    workingDir: folder,
    permissionMode,
    team,
    ...runtime
  } = creation.edited?.draft ?? creation.draft
  // Marking the runtime with this same computer keeps it from counting as brought from elsewhere.
  return {
    device,
    workspace: { workspaceKind, workingDir: folder },
    ...{ permissionMode, runtime, runtimeFor: device.deviceId, team },
  }
}

/** Where and with what the task is to work: what the user chose, and for the rest the best that is known now. */
export function useNewSessionChoices(params: NewSessionParams, recovering: CreationRecord | null) {
  // Read at the first render only: later changes of params or recovering do not reach the state.
  const [chosen, setChosen] = useState(() => chosenBefore(recovering, params))
  const [wantsPlan, setPlanMode] = useState(recovering?.item.planModeAtSend === true)
  const { preferences, remember } = useNewSessionPreferences()

  const computers = useComputers()
  const device = chooseComputer(chosen.device ?? null, preferences?.device ?? null, computers)
  // The hooks below run on every render, so a missing computer is passed to them as an empty id.
  const deviceId = device?.deviceId ?? ''
  const transport = useMobileTamberTransport(deviceId)
  const sessions = useRemoteHomeSessions()
  const aliases = useRemoteProjectAliases()
  const recent = useMemo(
    () => buildRecentWorkspaceOptions(sessions, deviceId, { aliases }),
    [sessions, deviceId, aliases],
  )
  const steady = useSteadyWorkspaces(deviceId, recent)
  const workspace = chooseWorkspace(chosen.workspace ?? null, preferences, deviceId, steady)

  const directory = useDeviceProviders(deviceId)
  // All three are asked whichever agent is chosen, because hooks must be called in the same order
  // each time. Without a computer they get null.
  const agents: Record<AgentKind, ReturnType<typeof useAgentCapabilities>> = {
    'claude-code': useAgentCapabilities(deviceId, deviceId ? 'claude-code' : null),
    codex: useAgentCapabilities(deviceId, deviceId ? 'codex' : null),
    pi: useAgentCapabilities(deviceId, deviceId ? 'pi' : null),
  }
  const hostDefaults = useHostDefaults(deviceId, transport)
  const rememberedAgents = useRememberedAgents(deviceId, preferences?.remoteAgentByDevice[deviceId])
  useEffect(() => void hydrateDraftModelMemory(), [])
  useDraftModelMemoryVersion()
  const known: KnownComputer = {
    providers: directory.providers,
    ...(directory.modelVisibilityOverrides && { visibilityOverrides: directory.modelVisibilityOverrides }),
    catalogue: directory.unsupported ? 'none' : directory.ready ? 'ready' : 'loading',
    capabilitiesOf: (agentKind) => agents[agentKind].capabilities,
    hostRuntimeOf: (agentKind) => hostDefaults[agentKind],
    speedOf: draftModelMemoryFor(deviceId).getFast,
    remoteAgentOf: (agentKind) => rememberedAgents[agentKind],
  }
  // A model picked on 'desk' makes this true once the computer is 'attic', and false again on
  // return to 'desk', because runtimeFor is kept when only the device changes. With no model
  // picked it is true as well.
  const isRuntimeFromElsewhere = chosen.runtimeFor !== deviceId
  const runtime = chooseRuntime(known, preferences, { ...chosen, isRuntimeFromElsewhere })
  const { team } = chosen
  const draft: NewSessionDraft = { firstMessage: '', ...workspace, ...runtime, ...(team && { team }) }

  const { agentKind } = runtime
  // Written on every render, so that callbacks with a fixed identity still see the computer and
  // agent now in force, including ones the user never picked.
  const latest = useRef({ device, agentKind })
  latest.current = { device, agentKind }
  const choose = useCallback((next: Partial<Chosen>) => {
    const { device: now, agentKind: agentNow } = latest.current
    const origin = next.runtime && { runtimeFor: now?.deviceId }
    // What one agent may do says nothing about another.
    const anew = next.runtime && next.runtime.agentKind !== agentNow && { permissionMode: undefined }
    // The order matters: next comes last, so a permissionMode sent along with a new agent outlasts
    // the reset. A key that is present with undefined, such as workspace, clears the earlier
    // choice.
    setChosen((before) => ({ ...before, ...origin, ...anew, ...next }))
  }, [])
  return {
    ...{ computers, device, transport, recent, known, preferences, draft, choose, remember },
    // An agent that cannot plan would begin to work at once, whatever stood above the text.
    planMode: wantsPlan && agents[agentKind].capabilities?.planModeSupported !== false,
    setPlanMode,
    /** Why the computer does not say what the agent can do. */
    agentError: agents[agentKind].error,
    /** With what it works will not change any more by what is still to come. */
    isSettled: isRuntimeSettled(known, preferences, chosen, runtime),
    /** Folder and files belong to a computer: from now on it stays. */
    settleComputer: useCallback(() => {
      // Turns a merely proposed computer into a chosen one, so that later news about computers
      // cannot move it. If one was chosen already, the same state object is returned and nothing
      // changes.
      const { device: now } = latest.current
      if (now) setChosen((before) => (before.device ? before : { ...before, device: now }))
    }, []),
    /** Asked once, this account is not asked again. */
    noteFullAccess: useCallback(() => remember({ hasConfirmedFullAccess: true }), [remember]),
  }
}
export type NewSessionChoices = ReturnType<typeof useNewSessionChoices>

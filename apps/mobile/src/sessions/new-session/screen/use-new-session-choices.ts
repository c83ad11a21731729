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
import {
  type NewSessionPreferences,
  type NewSessionPreferencesUpdate,
  readNewSessionPreferences,
  saveNewSessionPreferences,
} from '../draft/new-session-preferences'
import { type ChosenByUser, chooseRuntime, type KnownComputer } from '../runtime/choose-runtime'
import { chooseComputer, chooseWorkspace, type Workspace } from '../runtime/choose-workplace'
import { useHostDefaults } from '../runtime/host-defaults'
import { buildRecentWorkspaceOptions } from '../runtime/recent-workspaces'
import { useComputers } from '../runtime/use-computers'
import { useRememberedAgents } from '../runtime/use-remembered-agents'
import type { NewSessionParams } from './new-session-params'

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
  if (!recovering) {
    const device = deviceId ? { device: { deviceId, name: deviceName || deviceId } } : {}
    return { ...device, ...(workingDir && { workspace: { workspaceKind: 'project', workingDir } }) }
  }
  const { creation } = recovering
  const {
    workspaceKind,
    workingDir: folder,
    permissionMode,
    team,
    ...runtime
  } = creation.edited?.draft ?? creation.draft
  return {
    device: { deviceId: recovering.deviceId, name: creation.deviceName },
    workspace: { workspaceKind, workingDir: folder },
    ...{ permissionMode, runtime, runtimeFor: recovering.deviceId, team },
  }
}

/** Where and with what the task is to work: what the user chose, and for the rest the best that is known now. */
export function useNewSessionChoices(params: NewSessionParams, recovering: CreationRecord | null) {
  const [chosen, setChosen] = useState(() => chosenBefore(recovering, params))
  const [planMode, setPlanMode] = useState(recovering?.item.planModeAtSend === true)
  const [preferences, setPreferences] = useState<NewSessionPreferences | null>(null)
  useEffect(() => {
    let isLive = true
    void readNewSessionPreferences().then((read) => isLive && setPreferences(read))
    return () => {
      isLive = false
    }
  }, [])
  const remember = useCallback((update: NewSessionPreferencesUpdate) => void saveNewSessionPreferences(update), [])

  const computers = useComputers()
  const device = chooseComputer(chosen.device ?? null, preferences?.device ?? null, computers)
  const deviceId = device?.deviceId ?? ''
  const transport = useMobileTamberTransport(deviceId)
  const sessions = useRemoteHomeSessions()
  const aliases = useRemoteProjectAliases()
  const recent = useMemo(
    () => buildRecentWorkspaceOptions(sessions, deviceId, { aliases }),
    [sessions, deviceId, aliases],
  )
  const workspace = chooseWorkspace(chosen.workspace ?? null, preferences, deviceId, recent)

  const directory = useDeviceProviders(deviceId)
  const capabilities: Record<AgentKind, ReturnType<typeof useAgentCapabilities>['capabilities']> = {
    'claude-code': useAgentCapabilities(deviceId, deviceId ? 'claude-code' : null).capabilities,
    codex: useAgentCapabilities(deviceId, deviceId ? 'codex' : null).capabilities,
    pi: useAgentCapabilities(deviceId, deviceId ? 'pi' : null).capabilities,
  }
  const hostDefaults = useHostDefaults(deviceId, transport)
  const rememberedAgents = useRememberedAgents(deviceId, preferences?.remoteAgentByDevice[deviceId])
  useEffect(() => void hydrateDraftModelMemory(), [])
  useDraftModelMemoryVersion()
  const known: KnownComputer = {
    providers: directory.providers,
    ...(directory.modelVisibilityOverrides && { visibilityOverrides: directory.modelVisibilityOverrides }),
    catalogue: directory.unsupported ? 'none' : directory.ready ? 'ready' : 'loading',
    capabilitiesOf: (agentKind) => capabilities[agentKind],
    hostRuntimeOf: (agentKind) => hostDefaults[agentKind],
    speedOf: draftModelMemoryFor(deviceId).getFast,
    remoteAgentOf: (agentKind) => rememberedAgents[agentKind],
  }
  const isRuntimeFromElsewhere = chosen.runtimeFor !== deviceId
  const runtime = chooseRuntime(known, preferences, { ...chosen, isRuntimeFromElsewhere })
  const { team } = chosen
  const draft: NewSessionDraft = { firstMessage: '', ...workspace, ...runtime, ...(team && { team }) }

  const { agentKind } = runtime
  const latest = useRef({ device, agentKind })
  latest.current = { device, agentKind }
  const choose = useCallback((next: Partial<Chosen>) => {
    const { device: now, agentKind: agentNow } = latest.current
    const origin = next.runtime && { runtimeFor: now?.deviceId }
    // What one agent may do says nothing about another.
    const anew = next.runtime && next.runtime.agentKind !== agentNow && { permissionMode: undefined }
    setChosen((before) => ({ ...before, ...origin, ...anew, ...next }))
  }, [])
  return {
    ...{ computers, device, transport, recent, known, preferences, draft, choose, remember },
    ...{ planMode, setPlanMode },
    /** Folder and files belong to a computer: from now on it stays. */
    settleComputer: useCallback(() => {
      const { device: now } = latest.current
      if (now) setChosen((before) => (before.device ? before : { ...before, device: now }))
    }, []),
    /** Asked once, this account is not asked again. */
    noteFullAccess: useCallback(() => {
      setPreferences((held) => held && { ...held, hasConfirmedFullAccess: true })
      remember({ hasConfirmedFullAccess: true })
    }, [remember]),
  }
}
export type NewSessionChoices = ReturnType<typeof useNewSessionChoices>

/*
 * Holds the state behind the form for a new worker. What the user has touched and what the lead's
 * computer has said so far are stored apart, and makeWorkerForm derives the form from both
 * whenever either changes. Edits go only into the touched fields, so a late answer can't overwrite
 * them. `remember` works the other way: it puts one mutation into the loaded memory and sends the
 * same one to the computer.
 */
import type { RegistryProvider } from 'model-providers/provider-registry'
import { useEffect, useMemo, useState } from 'react'
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { type BrumeExecutionDeviceOption, parseBrumeExecutionDevices } from 'tamber-shared/team/remote-workers'
import { withRememberedBrumeRole } from 'tamber-shared/team/worker-roles'
import {
  type MobileAgentCapabilities,
  normalizeMobileAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities'
import { fetchDeviceProviders } from '@/device-link/provider/device-providers'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { readFitting, readOneOf } from '@/lib/read-record'
import { isBrumeUnsupportedError } from '../actions/team-errors'
import { type BrumeWorkerForm, brumeWorkerRole } from '../actions/worker-fields'
import { readPhoneRoles, rememberRoleOnPhone } from '../roles/phone-roles'
import { type BrumeHostMemory, brumeRoleRememberMutation, parseBrumeHostMemory } from '../roles/worker-roles'
import { agentsForWorkers, makeWorkerForm, type TouchedFields, withWorkerRole } from './make-worker-form'

interface LeadComputer {
  memory: BrumeHostMemory | null
  offeredAgents: AgentKind[] | null
  capabilities: Partial<Record<AgentKind, MobileAgentCapabilities | null>>
  providers: readonly RegistryProvider[] | null
  computers: BrumeExecutionDeviceOption[]
}
/**
 * One shared constant, so that its empty parts are the same objects in every render and don't make
 * the memo in useBrumeWorkerForm run again.
 */
const UNKNOWN: LeadComputer = { memory: null, offeredAgents: null, capabilities: {}, providers: null, computers: [] }

interface FormOptions {
  /** The lead's computer. */
  deviceId: string
  tamber: MobileTamberTransport
  isActive: boolean
  initial?: TouchedFields
}

/** What the lead's computer says, each answer as it comes; one that fails leaves its part as the phone knows it. */
function useLeadComputer({ deviceId, tamber, isActive }: FormOptions) {
  const [known, setKnown] = useState({ deviceId, ...UNKNOWN })
  const learn = (tell: (before: LeadComputer) => Partial<LeadComputer>) =>
    setKnown((last) => {
      // State is tagged with its computer: the first answer from another one starts from UNKNOWN
      // instead of being merged into what the previous one said.
      const before = last.deviceId === deviceId ? last : { deviceId, ...UNKNOWN }
      return { ...before, ...tell(before) }
    })
  // biome-ignore lint/correctness/useExhaustiveDependencies: `learn` is the same for one computer
  useEffect(() => {
    // Becoming active again puts all questions anew; earlier answers stay in use until they are
    // replaced.
    if (!isActive || !deviceId) return
    let isCurrent = true
    // Answers that come after the cleanup are dropped. Each question has its own catch, so one
    // rejection neither stops the others nor goes unhandled.
    const take = <Answer>(question: Promise<Answer>, use: (answer: Answer) => void) =>
      question.then((answer) => isCurrent && use(answer)).catch(() => undefined)
    const { brume, getCapabilities, listAvailableAgents, listProviders } = tamber
    // A computer that doesn't allow the channel gets the roles kept on this phone instead. Any
    // other failure is thrown on to `take`, which leaves the memory as it was.
    const roles = brume.getWorkerRoles().then(parseBrumeHostMemory, (error) => {
      if (isBrumeUnsupportedError(error)) return readPhoneRoles(deviceId)
      throw error
    })
    void take(roles, (memory) => learn(() => ({ memory })))
    void take(brume.listExecutionDevices(), (answer) =>
      learn(() => ({ computers: parseBrumeExecutionDevices(answer) })),
    )
    void take(fetchDeviceProviders(deviceId, listProviders), ({ providers }) => learn(() => ({ providers })))
    void take(listAvailableAgents(), (answer) => {
      const offeredAgents = readFitting(answer, (agent) => readOneOf(agent, AGENT_KINDS))
      learn(() => ({ offeredAgents }))
      // Capabilities can be asked for only once the agents are known, one question for each. Every
      // answer is merged into the latest state, so two that arrive close together both survive.
      for (const agent of offeredAgents)
        void take(getCapabilities(agent), (offer) =>
          learn(({ capabilities }) => ({
            capabilities: { ...capabilities, [agent]: normalizeMobileAgentCapabilities(offer) },
          })),
        )
    })
    return () => {
      isCurrent = false
    }
  }, [deviceId, tamber, isActive])
  // Right after a change of computer the state still belongs to the old one, so nothing counts as
  // known until the new one has answered.
  return { learn, ...(known.deviceId === deviceId ? known : UNKNOWN) }
}

/** The wish for a new worker, which outlives every sheet that is opened on the way. */
export function useBrumeWorkerForm(options: FormOptions) {
  const { deviceId, tamber, initial = {} } = options
  // `initial` matters only for the first render; `reset` later goes to no touched fields at all,
  // not back to it.
  const [touched, setTouched] = useState(initial)
  const { memory, offeredAgents, capabilities, providers, computers, learn } = useLeadComputer(options)
  const form = useMemo(() => {
    const capabilitiesOf = (agent: AgentKind) => capabilities[agent] ?? null
    return makeWorkerForm({ memory, offeredAgents, capabilitiesOf, providers }, touched)
  }, [memory, offeredAgents, capabilities, providers, touched])
  return {
    deviceId,
    form,
    roles: memory?.entries ?? [],
    agents: agentsForWorkers(offeredAgents),
    computers,
    change: (fields: TouchedFields) => setTouched((known) => ({ ...known, ...fields })),
    // The memory goes along because it holds the task of each remembered role, and that tells a
    // task the user wrote from one the role brought.
    chooseRole: (role: string) => setTouched((known) => withWorkerRole(known, role, memory)),
    reset: () => setTouched({}),
    /** Both the computer and this phone know from now on how such a worker is made. */
    remember(made: BrumeWorkerForm, isLeadElsewhere = false): void {
      const fallbackEffort = memory?.prefs.agents[made.agent].effort
      const mutation = brumeRoleRememberMutation(made, brumeWorkerRole(made), { fallbackEffort, isLeadElsewhere })
      // Without loaded memory there is nothing to update here, but the mutation is still sent
      // below.
      if (memory) learn(() => ({ memory: { ...memory, entries: withRememberedBrumeRole(memory.entries, mutation) } }))
      // Not awaited: the first catch turns to the phone's store where the channel isn't allowed,
      // and the second swallows what is left, so the caller never hears of a failure to remember.
      tamber.brume
        .applyWorkerRoles(mutation)
        .catch((error) => (isBrumeUnsupportedError(error) ? rememberRoleOnPhone(deviceId, mutation) : undefined))
        .catch(() => undefined)
    },
  }
}
export type BrumeWorkerFormState = ReturnType<typeof useBrumeWorkerForm>

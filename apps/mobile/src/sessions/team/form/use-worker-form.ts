import { useEffect, useMemo, useState } from 'react'
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { type BrumeExecutionDeviceOption, parseBrumeExecutionDevices } from 'tamber-shared/team/remote-workers'
import { withRememberedBrumeRole } from 'tamber-shared/team/worker-roles'
import {
  type MobileAgentCapabilities,
  normalizeMobileAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { readFitting, readOneOf } from '@/lib/read-record'
import { type BrumeWorkerForm, brumeWorkerRole } from '../actions/worker-fields'
import { type BrumeHostMemory, brumeRoleRememberMutation, parseBrumeHostMemory } from '../roles/worker-roles'
import { agentsForWorkers, makeWorkerForm, type TouchedFields, withWorkerRole } from './make-worker-form'

type Capabilities = Partial<Record<AgentKind, MobileAgentCapabilities | null>>

/** What the lead's computer says, each answer as it comes; one that fails leaves its part as the phone knows it. */
function useLeadComputer(tamber: MobileTamberTransport, isActive: boolean) {
  const [memory, setMemory] = useState<BrumeHostMemory | null>(null)
  const [offeredAgents, setOfferedAgents] = useState<AgentKind[] | null>(null)
  const [capabilities, setCapabilities] = useState<Capabilities>({})
  const [computers, setComputers] = useState<BrumeExecutionDeviceOption[]>([])
  useEffect(() => {
    if (!isActive) return
    let isCurrent = true
    const take = <Answer>(question: Promise<Answer>, use: (answer: Answer) => void) =>
      question.then((answer) => isCurrent && use(answer)).catch(() => undefined)
    void take(tamber.brume.getWorkerRoles(), (answer) => setMemory(parseBrumeHostMemory(answer)))
    void take(tamber.brume.listExecutionDevices(), (answer) => setComputers(parseBrumeExecutionDevices(answer)))
    void take(tamber.listAvailableAgents(), (answer) => {
      const agents = readFitting(answer, (agent) => readOneOf(agent, AGENT_KINDS))
      setOfferedAgents(agents)
      for (const agent of agents)
        void take(tamber.getCapabilities(agent), (offer) =>
          setCapabilities((known) => ({ ...known, [agent]: normalizeMobileAgentCapabilities(offer) })),
        )
    })
    return () => {
      isCurrent = false
    }
  }, [tamber, isActive])
  return { memory, setMemory, offeredAgents, capabilities, computers }
}

/** The wish for a new worker, which outlives every sheet that is opened on the way. */
export function useBrumeWorkerForm(tamber: MobileTamberTransport, isActive: boolean, initial: TouchedFields = {}) {
  const [touched, setTouched] = useState(initial)
  const { memory, setMemory, offeredAgents, capabilities, computers } = useLeadComputer(tamber, isActive)
  const form = useMemo(
    () => makeWorkerForm({ memory, offeredAgents, capabilitiesOf: (agent) => capabilities[agent] ?? null }, touched),
    [memory, offeredAgents, capabilities, touched],
  )
  return {
    form,
    roles: memory?.entries ?? [],
    agents: agentsForWorkers(offeredAgents),
    computers,
    change: (fields: TouchedFields) => setTouched((known) => ({ ...known, ...fields })),
    chooseRole: (role: string) => setTouched((known) => withWorkerRole(known, role, memory)),
    reset: () => setTouched({}),
    /** Both the computer and this phone know from now on how such a worker is made. */
    remember(made: BrumeWorkerForm): void {
      const mutation = brumeRoleRememberMutation(made, brumeWorkerRole(made))
      if (memory) setMemory({ ...memory, entries: withRememberedBrumeRole(memory.entries, mutation) })
      tamber.brume.applyWorkerRoles(mutation).catch(() => undefined)
    },
  }
}
export type BrumeWorkerFormState = ReturnType<typeof useBrumeWorkerForm>

import { useCallback, useEffect, useState } from 'react'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useSourceBranch } from './use-source-branch'
import { useStoredWorktreePreferences } from './use-stored-preferences'
import {
  resolveWorktreeEligibility,
  type WorktreeEligibility,
  type WorktreePlan,
  worktreeEligibilityFromError,
} from './worktree-rules'

const PROBE_AGAIN_MS = 1_500

export interface WorktreeChoice {
  eligibility: WorktreeEligibility
  /** The switch makes sense here: the folder can have worktrees, or one is wanted that may not be possible. */
  isOffered: boolean
  isOn: boolean
  /** One is wanted, and the computer has not said that it can be made: nothing begins in the folder itself instead. */
  isUndecided: boolean
  /** All about it will be known in a moment, also from which branch it begins. */
  isSettling: boolean
  plan: WorktreePlan | undefined
  /** The same, for a text that waits: what was wanted stands while nobody can tell whether it is possible. */
  planToKeep: WorktreePlan | undefined
  toggle: () => void
  branches: readonly string[] | null
  branchesError: string | null
  loadBranches: () => void
  chooseBranch: (branch: string) => void
  isSavingBranch: boolean
}

interface Options {
  deviceId: string
  /** Empty for a task without a folder. */
  workingDir: string
  transport: MobileTamberTransport
  /** As it was chosen for a task that comes back; null: without one. */
  initial?: WorktreePlan | null
  onError: (text: string) => void
}

/** Whether a new task works in a worktree of its own, and from which branch. */
export function useWorktreeChoice({ deviceId, workingDir, transport, initial, onError }: Options): WorktreeChoice {
  const { status, connectionEpoch, presenceVersion, openLink } = useDeviceLink(deviceId)
  const place = JSON.stringify([deviceId, workingDir])
  const [firstPlace] = useState(place)
  const call = useCallback(
    <Answer>(ask: () => Promise<Answer>) =>
      withTransientRemoteRetry(
        async () => {
          await openLink(deviceId)
          return ask()
        },
        { maxAttempts: 2 },
      ),
    [deviceId, openLink],
  )

  const [probe, setProbe] = useState<{ place: string; eligibility: WorktreeEligibility } | null>(null)
  const [tick, setTick] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a connection or a computer that came back may answer now
  useEffect(() => {
    if (!deviceId || !workingDir || status !== 'online') return
    let isLive = true
    let timer: ReturnType<typeof setTimeout> | undefined
    const show = (eligibility: WorktreeEligibility) => {
      if (!isLive) return
      // What was found out about this folder stays in sight while it is looked at again.
      setProbe((held) => (eligibility.status === 'recovering' && held?.place === place ? held : { place, eligibility }))
      if (eligibility.status === 'recovering') timer = setTimeout(() => setTick((count) => count + 1), PROBE_AGAIN_MS)
    }
    call(() => transport.worktree.detectCwd(workingDir)).then(
      (found) => show(resolveWorktreeEligibility(found, workingDir)),
      (error) => show(worktreeEligibilityFromError(error)),
    )
    return () => {
      isLive = false
      clearTimeout(timer)
    }
  }, [place, status, connectionEpoch, presenceVersion, tick, transport, call])
  const unknown = status === 'online' ? 'probing' : 'recovering'
  const eligibility: WorktreeEligibility = probe?.place === place ? probe.eligibility : { status: unknown }
  const baseRepo = eligibility.status === 'eligible' ? eligibility.baseRepo : ''

  // The switch: the user's own for this task, else what the computer remembers.
  const stored = useStoredWorktreePreferences(deviceId, baseRepo)
  const [switched, setSwitched] = useState<Readonly<Record<string, boolean>>>(
    initial === undefined ? {} : { [deviceId]: initial !== null },
  )
  const isWanted = switched[deviceId] ?? stored.isEnabled
  const toggle = useCallback(() => {
    const enabled = !isWanted
    setSwitched((held) => ({ ...held, [deviceId]: enabled }))
    store.setNewTamberWorktreePreference(deviceId, enabled)
    // For this task the choice stands in any case.
    call(() => transport.applyNewTamberWorktreePref(enabled)).catch(() => undefined)
  }, [isWanted, deviceId, transport, call])

  const branch = useSourceBranch({
    ...{ deviceId, baseRepo, transport, call, connectionEpoch, initial, onError },
    isOnline: status === 'online',
  })

  const isEligible = eligibility.status === 'eligible'
  const isAwaited = eligibility.status === 'probing' || eligibility.status === 'recovering'
  const sourceBranch = branch.picked ?? stored.sourceBranch ?? (isEligible ? eligibility.sourceBranch : 'HEAD')
  const isOn = workingDir !== '' && isWanted && eligibility.status !== 'ineligible'
  const plan = isOn && isEligible ? { baseRepo, sourceBranch } : undefined
  return {
    eligibility,
    isOffered: isEligible || (isOn && eligibility.status !== 'probing'),
    isOn,
    isUndecided: isOn && !isEligible,
    isSettling: isOn && (isAwaited || branch.isReading || branch.isSaving),
    plan,
    planToKeep: plan ?? (isOn && initial && place === firstPlace ? initial : undefined),
    toggle,
    branches: branch.branches,
    branchesError: branch.branchesError,
    loadBranches: branch.load,
    chooseBranch: branch.choose,
    isSavingBranch: branch.isSaving,
  }
}

import { useCallback, useEffect, useRef, useState } from 'react'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { asRecord, readInteger, readTrimmed } from '@/lib/read-record'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useStoredWorktreePreferences } from './use-stored-preferences'
import {
  isValidWorktreeBranchPreferenceSnapshot,
  isWorktreeChannelNotAllowedError,
  readBranches,
  resolveWorktreeEligibility,
  type WorktreeEligibility,
  type WorktreePlan,
  worktreeEligibilityFromError,
} from './worktree-rules'

const PROBE_AGAIN_MS = 1_500

export interface WorktreeChoice {
  eligibility: WorktreeEligibility
  /** The switch makes sense here: the folder can have worktrees, or one was wanted while nobody can tell. */
  isOffered: boolean
  isOn: boolean
  /** The computer has not said yet whether the wanted worktree can be made. */
  isUndecided: boolean
  plan: WorktreePlan | undefined
  toggle: () => void
  branches: readonly string[] | null
  loadBranches: () => void
  chooseBranch: (branch: string) => void
  isSavingBranch: boolean
}

interface Options {
  deviceId: string
  /** Empty for a task without a folder. */
  workingDir: string
  transport: MobileTamberTransport
  /** As it was chosen for a task that comes back. */
  initial?: { isOn: boolean; sourceBranch?: string }
  onError: (text: string) => void
}

/** Whether a new task works in a worktree of its own, and from which branch. */
export function useWorktreeChoice({ deviceId, workingDir, transport, initial, onError }: Options): WorktreeChoice {
  const { status, connectionEpoch, presenceVersion, openLink } = useDeviceLink(deviceId)
  const place = JSON.stringify([deviceId, workingDir])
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
  const eligibility: WorktreeEligibility = probe?.place === place ? probe.eligibility : { status: 'probing' }
  const baseRepo = eligibility.status === 'eligible' ? eligibility.baseRepo : ''

  // The switch: the user's own for this task, else what the computer remembers.
  const stored = useStoredWorktreePreferences(deviceId, baseRepo)
  const [switched, setSwitched] = useState<boolean | null>(initial?.isOn ?? null)
  const isWanted = switched ?? stored.isEnabled
  const toggle = useCallback(() => {
    const enabled = !isWanted
    setSwitched(enabled)
    store.setNewTamberWorktreePreference(deviceId, enabled)
    // For this task the choice stands in any case.
    call(() => transport.applyNewTamberWorktreePref(enabled)).catch(() => undefined)
  }, [isWanted, deviceId, transport, call])

  // The branch: the same, of each repository.
  const [branch, setBranch] = useState<{ baseRepo: string; name: string } | null>(
    initial?.sourceBranch ? { baseRepo: '', name: initial.sourceBranch } : null,
  )
  const [isSavingBranch, setSavingBranch] = useState(false)
  const latestRepo = useRef(baseRepo)
  latestRepo.current = baseRepo
  const readBranchPreference = useCallback(
    async (repo: string) => {
      const answer = await call(() => transport.getNewTamberWorktreeBranchPref(repo))
      if (isValidWorktreeBranchPreferenceSnapshot(answer, repo))
        store.setNewTamberWorktreeBranchPreference(deviceId, answer)
    },
    [deviceId, transport, call],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: somebody may have changed it at the computer meanwhile
  useEffect(() => {
    if (baseRepo) readBranchPreference(baseRepo).catch(() => undefined)
  }, [baseRepo, connectionEpoch, readBranchPreference])

  const chooseBranch = (name: string) => {
    const repo = baseRepo
    if (!repo || !name.trim() || isSavingBranch) return
    const before = store.getNewTamberWorktreeBranchPreference(deviceId, repo)?.revision ?? -1
    setBranch({ baseRepo: repo, name })
    setSavingBranch(true)
    call(() => transport.applyNewTamberWorktreeBranchPref(repo, name))
      .then((answer) => {
        const revision = readInteger(asRecord(answer)?.revision, 0) ?? -1
        const isTaken = isValidWorktreeBranchPreferenceSnapshot(answer, repo) && revision > before
        if (!isTaken || readTrimmed(answer.sourceBranch) !== name.trim())
          throw new Error('Worktree branch preference was not accepted')
        store.setNewTamberWorktreeBranchPreference(deviceId, answer)
      })
      .catch(async (error) => {
        // This computer cannot keep it; for this task it holds.
        if (isWorktreeChannelNotAllowedError(error) || latestRepo.current !== repo) return
        onError(humanizeRemoteError(error))
        setBranch(null)
        store.clearNewTamberWorktreeBranchPreference(deviceId, repo)
        await readBranchPreference(repo).catch(() => undefined)
      })
      .finally(() => setSavingBranch(false))
  }

  const [branches, setBranches] = useState<{ baseRepo: string; names: readonly string[] } | null>(null)
  const loadBranches = () => {
    if (!baseRepo) return
    call(() => transport.worktree.listBranches(baseRepo)).then(
      (answer) => setBranches({ baseRepo, names: readBranches(answer) }),
      (error) => onError(humanizeRemoteError(error)),
    )
  }

  const isEligible = eligibility.status === 'eligible'
  const isOpen = ['probing', 'recovering', 'detect-failed'].includes(eligibility.status)
  const own = branch && (!branch.baseRepo || branch.baseRepo === baseRepo) ? branch.name : null
  const sourceBranch = own ?? stored.sourceBranch ?? (isEligible ? eligibility.sourceBranch : 'HEAD')
  const isOn =
    workingDir !== '' && isWanted && eligibility.status !== 'ineligible' && eligibility.status !== 'unsupported'
  return {
    eligibility,
    isOffered: workingDir !== '' && (isEligible || (isWanted && isOpen && eligibility.status !== 'probing')),
    isOn,
    isUndecided: isOn && !isEligible,
    plan: isOn && isEligible ? { baseRepo, sourceBranch } : undefined,
    toggle,
    branches: branches && branches.baseRepo === baseRepo ? branches.names : null,
    ...{ loadBranches, chooseBranch, isSavingBranch },
  }
}

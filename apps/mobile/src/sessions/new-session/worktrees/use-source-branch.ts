import { useCallback, useEffect, useRef, useState } from 'react'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { readTrimmed } from '@/lib/read-record'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import {
  isValidWorktreeBranchPreferenceSnapshot,
  isWorktreeChannelNotAllowedError,
  readBranches,
  type WorktreePlan,
} from './worktree-rules'

const READ_AGAIN_MS = 1_500

interface Options {
  deviceId: string
  /** The repository; empty as long as there is none. */
  baseRepo: string
  transport: Pick<MobileTamberTransport, 'getNewTamberWorktreeBranchPref' | 'applyNewTamberWorktreeBranchPref'> & {
    worktree: Pick<MobileTamberTransport['worktree'], 'listBranches'>
  }
  /** Reaches the computer first. */
  call: <Answer>(ask: () => Promise<Answer>) => Promise<Answer>
  isOnline: boolean
  /** Another one may find that the branch was changed at the computer. */
  connectionEpoch: number
  /** As it was chosen for a task that comes back. */
  initial: WorktreePlan | null | undefined
  onError: (text: string) => void
}

interface Picked {
  repo: string
  name: string
  /** The computer may have taken it over, or not: what it says next counts. */
  isDoubtful?: boolean
}

/** From which branch a worktree begins: the one picked for this task, else what the computer remembers of the repository. */
export function useSourceBranch(options: Options) {
  const { deviceId, baseRepo, transport, call, isOnline, connectionEpoch, initial, onError } = options
  // Two computers of one person often have the same folders.
  const repo = JSON.stringify([deviceId, baseRepo])
  const latestRepo = useRef(repo)
  latestRepo.current = repo
  const [picked, setPicked] = useState<Picked | null>(
    initial ? { repo: JSON.stringify([deviceId, initial.baseRepo]), name: initial.sourceBranch } : null,
  )
  const own = picked?.repo === repo ? picked : null

  const [readRepo, setReadRepo] = useState<string | null>(null)
  const [reads, setReads] = useState(0)
  const readAgain = useCallback(() => setReads((count) => count + 1), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: somebody may have changed it at the computer meanwhile
  useEffect(() => {
    if (!baseRepo || !isOnline) return
    let isLive = true
    let timer: ReturnType<typeof setTimeout> | undefined
    const held = store.getNewTamberWorktreeBranchPreference(deviceId, baseRepo)
    const askLater = () => {
      if (isLive) timer = setTimeout(readAgain, READ_AGAIN_MS)
    }
    const settle = (isRemembered: boolean) => {
      if (!isLive) return
      setReadRepo(repo)
      setPicked((now) => (now?.isDoubtful ? (isRemembered ? null : { repo: now.repo, name: now.name }) : now))
    }
    call(() => transport.getNewTamberWorktreeBranchPref(baseRepo)).then(
      (answer) => {
        if (!isLive) return
        const isRemembered = isValidWorktreeBranchPreferenceSnapshot(answer, baseRepo)
        if (!isRemembered && answer) return askLater()
        // A computer that was set up anew counts from the beginning. What came since the question is newer than its answer.
        if (store.getNewTamberWorktreeBranchPreference(deviceId, baseRepo) === held)
          store.clearNewTamberWorktreeBranchPreference(deviceId, baseRepo)
        store.setNewTamberWorktreeBranchPreference(deviceId, answer)
        settle(isRemembered)
      },
      (error) => (isWorktreeChannelNotAllowedError(error) ? settle(false) : askLater()),
    )
    return () => {
      isLive = false
      clearTimeout(timer)
    }
  }, [repo, isOnline, connectionEpoch, reads, transport, call])

  const [savingRepo, setSavingRepo] = useState<string | null>(null)
  const choose = (wanted: string) => {
    const name = wanted.trim()
    if (!baseRepo || !name || savingRepo === repo) return
    const before = store.getNewTamberWorktreeBranchPreference(deviceId, baseRepo)?.revision ?? -1
    const isTakenOver = (answer: unknown) =>
      isValidWorktreeBranchPreferenceSnapshot(answer, baseRepo) &&
      answer.revision > before &&
      readTrimmed(answer.sourceBranch) === name
    setPicked({ repo, name })
    setSavingRepo(repo)
    call(() => transport.applyNewTamberWorktreeBranchPref(baseRepo, name))
      .then((answer) => {
        if (!isTakenOver(answer)) throw new Error('Invalid worktree branch preference response')
        store.setNewTamberWorktreeBranchPreference(deviceId, answer)
      })
      .catch((error) => {
        // A computer that cannot keep it still begins this task there; and news of the change may outrun a lost answer.
        const isSettled =
          isWorktreeChannelNotAllowedError(error) ||
          isTakenOver(store.getNewTamberWorktreeBranchPreference(deviceId, baseRepo))
        if (isSettled || latestRepo.current !== repo) return
        onError(humanizeRemoteError(error))
        setPicked({ repo, name, isDoubtful: true })
        setReadRepo(null)
        readAgain()
      })
      .finally(() => setSavingRepo((now) => (now === repo ? null : now)))
  }

  const [list, setList] = useState<{ repo: string; names: readonly string[] | null; error: string | null } | null>(null)
  const load = () => {
    if (!baseRepo) return
    const show = (names: readonly string[] | null, error: string | null) => {
      if (latestRepo.current === repo)
        setList((held) => (held?.repo === repo && held.names && error ? held : { repo, names, error }))
    }
    // What failed before is no answer to this question.
    setList((held) => (held?.repo === repo && held.names ? held : null))
    call(() => transport.worktree.listBranches(baseRepo)).then(
      (answer) => show(readBranches(answer), null),
      (error) => show(null, humanizeRemoteError(error)),
    )
  }
  return {
    picked: own?.name ?? null,
    /** The computer has yet to say which branch it remembers. */
    isReading: baseRepo !== '' && readRepo !== repo && (own === null || own.isDoubtful === true),
    isSaving: savingRepo === repo,
    branches: list?.repo === repo ? list.names : null,
    branchesError: list?.repo === repo ? list.error : null,
    ...{ choose, load },
  }
}

/*
 * Renders the hook over a fake host whose calls settle on their own, but against the real session
 * store, so a test can check both what the hook returns and what it left in the store. Each test
 * opens the hook, moves it with rerender, choose or load, and waits for the promises behind it to
 * settle. The store outlives a test, so what the tests put there is cleared after each one.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { remoteSessionStore } from '../../store/remote-session-store'
import { useSourceBranch } from './use-source-branch'

const GARDEN = '/home/lin/garden'
const pref = (sourceBranch: string, revision: number) => ({ baseRepo: GARDEN, sourceBranch, revision })
const remembered = (deviceId = 'desk') =>
  remoteSessionStore.getNewTamberWorktreeBranchPreference(deviceId, GARDEN)?.sourceBranch

function openChoice(initial?: { baseRepo: string; sourceBranch: string }) {
  // The revisions matter: the host remembers 4 and answers a choice with 5, and the hook accepts
  // an answer to a choice only if its revision is above the one held.
  const host = {
    getNewTamberWorktreeBranchPref: vi.fn(async () => pref('develop', 4)),
    applyNewTamberWorktreeBranchPref: vi.fn(async (_repo: string, name: string) => pref(name, 5)),
    worktree: { listBranches: vi.fn(async () => ({ branches: ['main', 'develop'] })) },
  }
  const onError = vi.fn()
  const call = <Answer,>(ask: () => Promise<Answer>) => ask()
  const hook = renderHook(
    (place: { deviceId: string; baseRepo: string }) =>
      useSourceBranch({ ...place, transport: host, call, isOnline: true, connectionEpoch: 1, initial, onError }),
    { initialProps: { deviceId: 'desk', baseRepo: GARDEN } },
  )
  return { ...hook, host, onError }
}

afterEach(() => {
  for (const deviceId of ['desk', 'attic']) remoteSessionStore.clearNewTamberWorktreeBranchPreference(deviceId, GARDEN)
})

test('a branch belongs to its repository on its computer', async () => {
  const { result, rerender } = openChoice({ baseRepo: GARDEN, sourceBranch: 'tulips' })
  expect(result.current.picked).toBe('tulips')
  rerender({ deviceId: 'desk', baseRepo: '/home/lin/shop' })
  expect(result.current.picked).toBeNull()
  // The folder is the same again, but the pick is kept under device and folder together, so the
  // one made for desk does not count for attic.
  rerender({ deviceId: 'attic', baseRepo: GARDEN })
  expect(result.current.picked).toBeNull()
  await waitFor(() => expect(result.current.isReading).toBe(false))
})

test('the remembered branch is waited for, also when the computer was set up anew since', async () => {
  // Revision 90 is far above the 4 that the host answers. The hook drops the held entry before it
  // stores the answer, as long as that entry is still the one it held when it asked.
  remoteSessionStore.setNewTamberWorktreeBranchPreference('desk', pref('of-long-ago', 90))
  const { result } = openChoice()
  expect(result.current.isReading).toBe(true)
  await waitFor(() => expect(result.current.isReading).toBe(false))
  expect(remembered()).toBe('develop')
})

test('a choice that the computer did not take over is told, and what it remembers counts again', async () => {
  const { result, host, onError } = openChoice()
  await waitFor(() => expect(result.current.isReading).toBe(false))
  // The name is right but revision 4 is not above the 4 already held, so the hook treats this as
  // not taken over.
  host.applyNewTamberWorktreeBranchPref.mockResolvedValueOnce(pref('main', 4))
  act(() => result.current.choose('main'))
  expect(result.current).toMatchObject({ picked: 'main', isSaving: true })
  await waitFor(() => expect(onError).toHaveBeenCalledOnce())
  // The failed choice makes the pick doubtful and starts a second read; its valid answer is what
  // clears the pick.
  await waitFor(() => expect(result.current).toMatchObject({ picked: null, isSaving: false, isReading: false }))
  expect(host.getNewTamberWorktreeBranchPref).toHaveBeenCalledTimes(2)
  expect(remembered()).toBe('develop')
})

test('branches that could not be listed are told, and asked for again', async () => {
  const { result, host } = openChoice()
  // Rejects a single time, so the second load gets the branches of the fake host.
  host.worktree.listBranches.mockRejectedValueOnce(new Error('[INTERNAL] git is busy'))
  act(() => result.current.load())
  await waitFor(() => expect(result.current.branchesError).toBeTruthy())
  act(() => result.current.load())
  await waitFor(() => expect(result.current.branches).toEqual(['main', 'develop']))
  expect(result.current.branchesError).toBeNull()
})

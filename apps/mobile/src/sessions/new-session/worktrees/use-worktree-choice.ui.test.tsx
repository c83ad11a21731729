/*
 * Runs the hook over a faked device link and transport to see what it offers while the computer is
 * out of reach or cannot make worktrees. Each test sets the link's status before it renders,
 * because the hook reads it during render and probes the folder only when online. Both start from
 * a plan that came back, which turns the switch on, and end by toggling it off.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useWorktreeChoice } from './use-worktree-choice'

/**
 * Hoisted because the mock's factory is moved above the imports; it stays one mutable object, so a
 * test can change the status.
 */
const link = vi.hoisted(() => ({
  ...{ status: 'online', connectionEpoch: 1, presenceVersion: 1 },
  openLink: async () => undefined,
}))
vi.mock('@/device-link/provider/device-link-context', () => ({ useDeviceLink: () => link }))

const PLAN = { baseRepo: '/garden', sourceBranch: 'tulips' }
function openChoice(supportsRecoveryKeyDiscard = true) {
  const found = { supportsRecoveryKeyDiscard, gitInstalled: true, isGitRepo: true, repoRoot: '/garden' }
  const transport = {
    worktree: { detectCwd: async () => found },
    getNewTamberWorktreeBranchPref: async () => null,
    applyNewTamberWorktreePref: async (enabled: boolean) => ({ enabled }),
  } as unknown as MobileTamberTransport
  // Built once, outside the render callback: a new transport at each render would start the probe
  // again.
  const options = { deviceId: 'desk', workingDir: '/garden', transport, initial: PLAN, onError: () => undefined }
  return renderHook(() => useWorktreeChoice(options)).result
}

test('what was wanted for a text that comes back stands while the phone is offline, and can be given up', async () => {
  link.status = 'offline'
  const choice = openChoice()
  expect(choice.current).toMatchObject({ isOffered: true, isUndecided: true, plan: undefined, planToKeep: PLAN })
  act(() => choice.current.toggle())
  expect(choice.current).toMatchObject({ isUndecided: false, planToKeep: undefined })
})

test('a computer that makes none for phones says so, and nothing begins in the folder itself instead', async () => {
  link.status = 'online'
  const choice = openChoice(false)
  await waitFor(() => expect(choice.current.eligibility.status).toBe('unsupported'))
  expect(choice.current).toMatchObject({ isOffered: true, isUndecided: true, isSettling: false })
  act(() => choice.current.toggle())
  // With the switch off, a folder that is not eligible has nothing left to offer.
  expect(choice.current).toMatchObject({ isOffered: false, isUndecided: false })
})

import { isMobileAuthOwnerCurrent, type MobileAuthOwner, mobileAuthOwner } from '@/auth/auth-owner'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import type { VisibleSharedTask } from './visible-shared-tasks'

interface Reading {
  owner: MobileAuthOwner
  tasks: readonly VisibleSharedTask[]
}
const NONE: readonly VisibleSharedTask[] = []

/** Filled by the bridge that reads the list. */
export const ownedSharedTasks = createStore<Reading | null>(null)

/** The tasks that the user shares with others, as far as they are known. */
export function useSharedTasks(): readonly VisibleSharedTask[] {
  const reading = useStore(ownedSharedTasks)
  useStore(mobileAuthOwner)
  return reading && isMobileAuthOwnerCurrent(reading.owner) ? reading.tasks : NONE
}

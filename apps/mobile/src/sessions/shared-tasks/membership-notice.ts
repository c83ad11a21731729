import { Listeners } from '@/lib/listeners'

const listeners = new Listeners()

/** Somebody joined, left or ended a shared task on this phone: lists are read anew. */
export const onSharedTaskMembershipChanged = (listener: () => void): (() => void) => listeners.add(listener)
export const notifySharedTaskMembershipChanged = (): void => listeners.emit()

import { createStore } from '@/lib/store'

export interface ArchiveUndoNotice {
  id: number
  title: string
  undo(): void
}

export const ARCHIVE_UNDO_MS = 8000

const notice = createStore<ArchiveUndoNotice | null>(null)
/** Screens that draw the toast in their own layout; while there is one, the floating toast stays away. */
const slots = createStore<readonly symbol[]>([])
let lastId = 0

export const archiveUndo = { notice, slots }

export function showTaskArchiveUndo(title: string, undo: () => void): void {
  lastId += 1
  notice.set({ id: lastId, title, undo })
}

/** A timer or a button may belong to a notice that has been replaced; it never clears the newer one. */
export function clearArchiveUndo(id: number): void {
  notice.set((current) => (current?.id === id ? null : current))
}

export function undoArchive(shown: ArchiveUndoNotice): void {
  clearArchiveUndo(shown.id)
  shown.undo()
}

export function claimArchiveUndo(): () => void {
  const token = Symbol('slot')
  slots.set((current) => [...current, token])
  return () => slots.set((current) => current.filter((entry) => entry !== token))
}

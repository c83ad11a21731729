import { isZephynMakeSource } from '@/labels/tasks/make-feature'

interface SharedTask {
  readonly sessionId: string
}
interface SessionSource {
  readonly id: string
  readonly source?: unknown
}
interface Options<Task> {
  isCurrent: () => boolean
  /** The record that the phone already holds. */
  knownSession: (task: Task) => SessionSource | null | undefined
  /** The record from the task's computer. */
  readSession: (task: Task) => Promise<SessionSource>
  onHiddenTask?: (task: Task) => Promise<unknown>
  onHiddenTaskError?: (task: Task, error: unknown) => void
}

/** Leaves out shared tasks of a feature that this edition does not have, and those of which nothing can be learned. */
export async function filterZephynMakeSharedTasks<Task extends SharedTask>(
  tasks: readonly Task[],
  options: Options<Task>,
): Promise<(Task & { source: string | null })[]> {
  const { isCurrent, knownSession, readSession } = options
  const known = (task: Task) => {
    const session = knownSession(task)
    return session?.id === task.sessionId && session.source !== undefined ? session : null
  }
  const check = async (task: Task) => {
    if (!isCurrent()) return []
    const session = known(task) ?? (await readSession(task).catch(() => null))
    if (!isCurrent() || session?.id !== task.sessionId) return []
    const source = ((known(task) ?? session).source ?? null) as string | null
    if (!isZephynMakeSource(source)) return [{ ...task, source }]
    await hide(task, options)
    return []
  }
  const kept = (await Promise.all(tasks.map(check))).flat()
  return isCurrent() ? kept : []
}

async function hide<Task>(task: Task, { isCurrent, onHiddenTask, onHiddenTaskError }: Options<Task>): Promise<void> {
  try {
    await onHiddenTask?.(task)
  } catch (error) {
    if (!isCurrent()) return
    try {
      onHiddenTaskError?.(task, error)
    } catch {
      // Whoever listens to failures must not add one.
    }
  }
}

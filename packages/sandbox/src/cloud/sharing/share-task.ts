import type { Address, SharedTasks } from './shared-tasks.ts'

/** Shares a task as its owner does at the computer. The path leads others into it, from the cloud's own address. */
export function shareTask(
  sharedTasks: SharedTasks,
  host: Address,
  { sessionId, title }: { sessionId: string; title: string },
) {
  const { sharedTaskId } = sharedTasks.create(host, sessionId, title)
  const { invitation } = sharedTasks.invite(host.accountId, sharedTaskId)
  return { sharedTaskId, invitation, path: `/shared-task/join#${invitation}` }
}

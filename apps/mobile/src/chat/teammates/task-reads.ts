/*
 * Reads tasks from a computer in batches and lets cards repeat their reads on a shared timer.
 * Requests under one batch key gather in a queue until a microtask drains it chunk by chunk. A
 * chunk goes out as one call, with a fallback to one call per task for certain errors. An asker
 * who is no longer current when its turn comes gets null. The timer half keeps one interval per
 * scope and period while somebody listens.
 */
import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { type Clock, every, systemClock } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import { asRecord, readList, readText, type UnknownRecord } from '@/lib/read-record'

export interface CompanionTask extends UnknownRecord {
  id: string
  title: string
}
interface ReadRequest {
  taskId: string
  isCurrent(): boolean
  resolve(task: CompanionTask | null): void
  reject(error: unknown): void
}

const AT_ONCE = 8
/**
 * A queue stays registered while its drain runs, even when it is empty for the moment, so
 * latecomers join that drain instead of starting a second one.
 */
const queues = new Map<string, ReadRequest[]>()

const readTask = (value: unknown): CompanionTask | null => {
  const record = asRecord(value)
  const isTask = readText(record?.id) !== null && readText(record?.title) !== null
  return isTask ? (record as CompanionTask) : null
}

/** A task as its computer knows it. Cards that ask at the same moment share their questions. */
export function readCompanionTask(
  batchKey: string,
  deviceId: string,
  taskId: string,
  invoke: DeviceInvoke,
  isCurrent: () => boolean,
): Promise<CompanionTask | null> {
  return new Promise((resolve, reject) => {
    const queue = queues.get(batchKey) ?? []
    // Only the request that finds no registered queue starts a drain. Its deviceId and invoke then
    // serve the others too, so one batch key must stand for one computer.
    if (queue.push({ taskId, isCurrent, resolve, reject }) > 1 || queues.has(batchKey)) return
    queues.set(batchKey, queue)
    queueMicrotask(() => void drain(batchKey, queue, deviceId, invoke))
  })
}

async function drain(batchKey: string, queue: ReadRequest[], deviceId: string, invoke: DeviceInvoke): Promise<void> {
  // Ten waiting requests go as eight, then two. The limit counts requests before equal ids are
  // merged.
  while (queue.length > 0) await readChunk(wanted(queue.splice(0, AT_ONCE)), deviceId, invoke)
  if (queues.get(batchKey) === queue) queues.delete(batchKey)
}

/** Whoever lost interest is told at once that there is nothing. */
function wanted(requests: readonly ReadRequest[]): ReadRequest[] {
  return requests.filter((request) => {
    if (request.isCurrent()) return true
    request.resolve(null)
    return false
  })
}

async function readChunk(requests: readonly ReadRequest[], deviceId: string, invoke: DeviceInvoke): Promise<void> {
  const ids = [...new Set(requests.map(({ taskId }) => taskId))]
  if (ids.length === 0) return
  try {
    const reply = readList(await invoke(deviceId, 'local-db:sessions:get-many', [ids]), readTask)
    const tasks = new Map(reply?.map((task) => [task.id, task]))
    // Duplicates and tasks nobody asked for spoil the whole reply, but gaps are allowed: for a, a,
    // b the ids are a and b, and a reply of only b gives both askers of a null.
    const isFitting = reply && tasks.size === reply.length && reply.every(({ id }) => ids.includes(id))
    if (!isFitting) throw new Error('Invalid task batch reply')
    for (const { taskId, resolve } of requests) resolve(tasks.get(taskId) ?? null)
  } catch (error) {
    if (permitsSingleRead(error)) await readSingly(ids, requests, deviceId, invoke)
    else for (const { reject } of requests) reject(error)
  }
}

async function readSingly(
  ids: readonly string[],
  requests: readonly ReadRequest[],
  deviceId: string,
  invoke: DeviceInvoke,
): Promise<void> {
  for (const id of ids) {
    // Interest is checked again here, as earlier reads in this loop may have taken a while.
    const own = wanted(requests.filter(({ taskId }) => taskId === id))
    if (own.length === 0) continue
    try {
      const reply = await invoke(deviceId, 'local-db:sessions:get', [id])
      const task = readTask(reply)
      // Null is a proper answer and means no task; anything else must be a task with the id asked
      // for.
      if (reply !== null && task?.id !== id) throw new Error('Invalid task reply')
      for (const { resolve } of own) resolve(task)
    } catch (error) {
      for (const { reject } of own) reject(error)
    }
  }
}

/** Older computers give one task at a time, and so do those for which the answer would be too large. */
function permitsSingleRead(error: unknown): boolean {
  if (isChannelRefused(error)) return true
  const isTooLarge = /^(?:\[[A-Z_]+\]\s*)?REMOTE_SESSION_BATCH_TOO_LARGE$/.test(errorMessage(error))
  return isTooLarge && remoteErrorCode(error) === 'PRECONDITION_FAILED'
}

const refreshes = new Map<string, { listeners: Set<() => void>; stop(): void }>()

/** All cards of one scope tick together. */
export function subscribeCompanionTaskRefresh(
  scope: string,
  intervalMs: number,
  listener: () => void,
  clock: Clock = systemClock,
): () => void {
  const key = JSON.stringify([scope, intervalMs])
  const listeners = refreshes.get(key)?.listeners ?? new Set()
  if (!refreshes.has(key)) {
    const tick = () => {
      // The copy keeps a listener that joins during a tick waiting for the next one.
      for (const tell of [...listeners]) tell()
    }
    refreshes.set(key, { listeners, stop: every(intervalMs, tick, clock) })
  }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    // The identity check keeps a late second call from stopping a newer timer under the same key.
    if (listeners.size > 0 || refreshes.get(key)?.listeners !== listeners) return
    refreshes.get(key)?.stop()
    refreshes.delete(key)
  }
}

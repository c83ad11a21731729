import { mediaKey } from './cloud/object-routes.ts'
import type { ObjectStore } from './cloud/object-store.ts'
import type { SharedTasks } from './cloud/shared-tasks.ts'
import type { HostObjects, HostOptions } from './host/types.ts'

/** What the cloud does for the computer of an account; the phone reaches the same things over HTTP. */
export type HostServices = Pick<HostOptions, 'objects' | 'sharedTasks'>

export const createHostObjects = (objects: ObjectStore, accountId: string): HostObjects => ({
  async put(name, bytes, mimeType) {
    const key = mediaKey(accountId, /\.([A-Za-z0-9]{1,16})$/.exec(name)?.[1]?.toLowerCase() ?? 'bin')
    await objects.write(key, mimeType, bytes, Number.POSITIVE_INFINITY)
    return key
  },
  async get(key) {
    const object = objects.find(key)
    return object && { bytes: await objects.bytes(key), mimeType: object.contentType }
  },
  remove: (key) => objects.remove(key),
})

export const createHostServices =
  (objects: ObjectStore, sharedTasks: SharedTasks) =>
  (accountId: string, deviceId: string): HostServices => ({
    objects: createHostObjects(objects, accountId),
    sharedTasks: {
      ofSession: (sessionId) => sharedTasks.ofSession({ accountId, deviceId }, sessionId),
      create: (sessionId, title) => sharedTasks.create({ accountId, deviceId }, sessionId, title),
      invite: (sharedTaskId) => sharedTasks.invite(accountId, sharedTaskId),
      close: (sharedTaskId) => sharedTasks.close(accountId, sharedTaskId),
    },
  })

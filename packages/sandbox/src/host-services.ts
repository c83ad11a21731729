/*
 * Gives a computer the cloud's services as direct calls on the sandbox's own stores.
 * `createHostServices` takes those stores once and returns a function that binds them to one
 * account and device, so calls such as `create` or `invite` need not name their account. Stored
 * objects go through `createHostObjects`, which applies the access rule on reading.
 */
import type { HostGroupWork } from 'computer/groups/group-turn'
import { runGit } from 'computer/node/run-git'
import type { HostObjects, HostOptions } from 'computer/types'
import { mayUseObjects, mediaKey, type SharesTask } from './cloud/files/object-routes.ts'
import type { ObjectStore } from './cloud/files/object-store.ts'
import type { Notifications } from './cloud/notifications/notifications.ts'
import type { PluginSignIns } from './cloud/plugin-sign-ins.ts'
import type { SharedTasks } from './cloud/sharing/shared-tasks.ts'
import { pluginFolders } from './plugin-folders.ts'
import { openScreenProcess } from './screen/screen-process.ts'

/** What the cloud does for the computer of an account; the phone reaches the same things over HTTP. */
export type HostServices = Pick<
  HostOptions,
  | 'objects'
  | 'sharedTasks'
  | 'git'
  | 'reportTasks'
  | 'openScreen'
  | 'signInAt'
  | 'modelService'
  | 'plugins'
  | 'readLocalPage'
  | 'groupWork'
  | 'providerShares'
  | 'companionCloud'
>

/**
 * Without `sharesTask` the access rule is told that no task is shared.
 */
export const createHostObjects = (
  objects: ObjectStore,
  accountId: string,
  sharesTask: SharesTask = () => false,
): HostObjects => ({
  async put(name, bytes, mimeType) {
    // Only the ending of the name is used, in lower case: "Photo.JPG" gives "jpg" and "a.tar.gz"
    // gives "gz". A name without an ending, or with one of more than 16 characters, gives "bin".
    const key = mediaKey(accountId, /\.([A-Za-z0-9]{1,16})$/.exec(name)?.[1]?.toLowerCase() ?? 'bin')
    await objects.write(key, mimeType, bytes, Number.POSITIVE_INFINITY)
    return key
  },
  // A key that the account may not use and a key that does not exist both give null, so the caller
  // cannot tell them apart.
  get: async (key) => (mayUseObjects(sharesTask)(accountId, key) && objects.find(key) ? objects.bytes(key) : null),
})

export const createHostServices =
  (
    objects: ObjectStore,
    sharedTasks: SharedTasks,
    notifications: Pick<Notifications, 'count'>,
    signIns: Pick<PluginSignIns, 'begin'>,
    password: string,
    groupWorkOf: (deviceId: string) => HostGroupWork,
  ) =>
  (accountId: string, deviceId: string): HostServices => ({
    git: runGit,
    plugins: pluginFolders,
    readLocalPage: async (url) => {
      // An answer such as 404 is passed on with its status and body; only a fetch that fails
      // altogether rejects.
      const response = await fetch(url)
      const mime = response.headers.get('content-type') ?? 'application/octet-stream'
      return { status: response.status, mime, bytes: new Uint8Array(await response.arrayBuffer()) }
    },
    groupWork: groupWorkOf(deviceId),
    signInAt: signIns.begin,
    openScreen: (folder) => openScreenProcess(folder, password),
    reportTasks: (counts) => notifications.count(accountId, deviceId, counts),
    objects: createHostObjects(objects, accountId, sharedTasks.takesPart),
    sharedTasks: {
      // Sessions are named by account and device together, while `invite` and `close` below need
      // just the account and the shared task's id.
      ofSession: (sessionId) => sharedTasks.ofSession({ accountId, deviceId }, sessionId),
      ownerName: () => sharedTasks.nameOf(accountId),
      create: (sessionId, title) => sharedTasks.create({ accountId, deviceId }, sessionId, title),
      invite: (sharedTaskId) => sharedTasks.invite(accountId, sharedTaskId),
      close: (sharedTaskId) => sharedTasks.close(accountId, sharedTaskId),
    },
  })

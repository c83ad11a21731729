import { getMobileAuthOwner } from '@/auth/auth-owner'

/** The folder from which files are browsed: a task's own, or one that its conversation names. */
export interface BrowsedFolder {
  deviceId: string
  workdir: string
}

/** Two computers, and two accounts on one phone, have different files under the same path. */
export const folderScope = ({ deviceId, workdir }: BrowsedFolder): string =>
  JSON.stringify([getMobileAuthOwner().accountKey, deviceId, workdir])

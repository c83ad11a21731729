/*
 * Sorts sessions by their last update and gathers them into one pinned group and one group for
 * each folder of each computer.
 */
import type { RemoteSession } from '@/sessions/store/remote-session'

export interface HomeGroup {
  key: string
  /** "pinned", or a project of one computer. */
  kind: 'pinned' | 'project'
  name: string
  deviceName: string
  sessions: RemoteSession[]
}

/**
 * A working directory that is no string counts as empty, so that splitting it cannot throw.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : '')
/**
 * Compares the timestamps as strings, which is right as long as they share one ISO format.
 */
const newestFirst = (a: RemoteSession, b: RemoteSession) => (a.updatedAt < b.updatedAt ? 1 : -1)

/**
 * Splits at both kinds of slash: "/work/app/" and "C:\work\app" both give "app".
 */
function projectName(workingDir: string): string {
  return workingDir.split(/[/\\]/).filter(Boolean).at(-1) ?? ''
}

/** Pinned tasks first, then the projects, the one with the latest news first. */
export function groupHomeSessions(sessions: readonly RemoteSession[]): HomeGroup[] {
  const groups = new Map<string, HomeGroup>()
  for (const session of [...sessions].sort(newestFirst)) {
    const workingDir = text(session.workingDir)
    const deviceName = session.deviceLinkDeviceName ?? ''
    // The same folder on two computers makes two groups. A JSON array starts with a bracket, so no
    // project can take the key "pinned".
    const key = session.pinnedAt ? 'pinned' : JSON.stringify([session.deviceLinkDeviceId ?? '', workingDir])
    const group = groups.get(key) ?? {
      key,
      kind: session.pinnedAt ? ('pinned' as const) : ('project' as const),
      name: session.pinnedAt ? '' : projectName(workingDir),
      deviceName: session.pinnedAt ? '' : deviceName,
      sessions: [],
    }
    group.sessions.push(session)
    groups.set(key, group)
  }
  // The sort is stable: projects keep the order in which their newest session put them into the
  // map.
  return [...groups.values()].sort((a, b) => Number(b.kind === 'pinned') - Number(a.kind === 'pinned'))
}

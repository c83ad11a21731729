import type { OpenRecord } from 'tamber-shared/records'
import { fields, knownSession } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** A pull request that a session worked on, with what the code host would say of it. */
export interface PullRequest {
  id: string
  sessionId: string
  owner: string
  repo: string
  prNumber: number
  /** Both only for a merge request on a host of somebody's own. */
  provider?: 'gitlab'
  host?: string
  lastSeenAt: number
  pinned: boolean
  priority: number
  status: OpenRecord
}

const NAMES = ['provider', 'host', 'owner', 'repo', 'prNumber'] as const

export const pullRequestChannels: ChannelGroup = (desktop) => {
  const known = () => desktop.store.value<PullRequest[]>('pull requests', [])
  const statuses = ([argument]: unknown[]) => {
    const { queries } = fields(argument)
    return (Array.isArray(queries) ? queries : []).map((value) => {
      const query = fields(value, 'A query')
      const found = known().find((candidate) => NAMES.every((name) => candidate[name] === query[name]))
      return { ...query, ...(found ? { ok: true, ...found.status } : { ok: false, reason: 'fetch-failed' }) }
    })
  }
  return [
    serve('git-context:pr-refs:list', ([sessionId]) => {
      const { id } = knownSession(desktop, sessionId)
      return known()
        .filter((pullRequest) => pullRequest.sessionId === id)
        .map(({ status: _, ...ref }) => ref)
    }),
    serve('git-context:pr-status', statuses),
    serve('git-context:mr-status', statuses),
  ]
}

/*
 * Answers two questions about the pull requests in the store: which ones a session worked on, and
 * how given ones stand. The first answer leaves the status out, so a phone takes the references
 * from it and asks for their status by owner, repo and number.
 */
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
  lastSeenAt: number
  pinned: boolean
  priority: number
  /**
   * Left out of the list of references, and spread key by key into the answer to a status query.
   */
  status: OpenRecord
}

export const pullRequestChannels: ChannelGroup = (desktop) => {
  const known = () => desktop.store.value<PullRequest[]>('pull requests', [])
  return [
    serve('git-context:pr-refs:list', ([sessionId]) => {
      const { id } = knownSession(desktop, sessionId)
      return known()
        .filter((pullRequest) => pullRequest.sessionId === id)
        .map(({ status: _, ...ref }) => ref)
    }),
    serve('git-context:pr-status', ([argument]) => {
      const { queries } = fields(argument)
      // Anything but an array counts as no queries and gives an empty list. Otherwise there is one
      // answer for each query, in the same order.
      return (Array.isArray(queries) ? queries : []).map((value) => {
        const query = fields(value, 'A query')
        // The comparison is strict: a prNumber sent as the string '12' does not find number 12.
        const found = known().find(
          ({ owner, repo, prNumber }) => owner === query.owner && repo === query.repo && prNumber === query.prNumber,
        )
        // The query is repeated in its answer, so the caller can tell which one it belongs to. An
        // unknown pull request gets ok: false in its own place and does not fail the others.
        return { ...query, ...(found ? { ok: true, ...found.status } : { ok: false, reason: 'fetch-failed' }) }
      })
    }),
  ]
}

/*
 * Finds sessions whose title or messages contain a phrase, regardless of case. The filter narrows
 * the sessions first; each one left is matched by title and by content, and drops out if neither
 * fits. The rest are ordered and cut to the limit last.
 */
import { HOST } from 'tamber-shared/channels'
import { collapseWorktreeDirForGrouping, sessionProjectDirectory } from 'tamber-shared/project-dirs'
import type { SessionRecord } from 'tamber-shared/records'
import { textOf, UNNAMED_TITLE } from '../data/sessions.ts'
import { fields, text, texts, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const DAY_MS = 86_400_000
const PERIODS: Record<string, number> = { '1d': DAY_MS, '3d': 3 * DAY_MS, '7d': 7 * DAY_MS, '30d': 30 * DAY_MS }
const MAX_RESULTS = 50
const PREVIEW_BEFORE = 40
const PREVIEW_LENGTH = 160

export const searchChannels: ChannelGroup = ({ store, options }) => {
  const contentHits = (sessionId: string, query: string) =>
    store.messages(sessionId).flatMap((row) => {
      // Runs of white space become one space, so a phrase is found across a line break. Rows
      // without text count as empty.
      const words = textOf(row)?.replace(/\s+/g, ' ') ?? ''
      const place = words.toLowerCase().indexOf(query)
      if (place < 0) return []
      // A match at 100 shows characters 60 to 219; one at 10 starts at 0, since a negative start
      // would count from the end.
      const start = Math.max(0, place - PREVIEW_BEFORE)
      return [{ preview: words.slice(start, start + PREVIEW_LENGTH), messageClientId: row.clientId }]
    })
  return [
    serve(HOST.searchConversations, ([request]) => {
      const { query, limit, sortBy, unnamedLabel, filters } = fields(request)
      const wanted = text(query, 'query').trim()
      const folded = wanted.toLowerCase()
      const most = limit === undefined ? MAX_RESULTS : wholeNumber(limit, 'limit', 1, MAX_RESULTS)
      const fits = filterOf(fields(filters ?? {}, 'filters'), options.clock.now())
      const results = store
        .sessions()
        .filter(fits)
        .flatMap((session, place) => {
          // Unnamed sessions are searched under the label the phone shows for them.
          const title = session.title === UNNAMED_TITLE ? String(unnamedLabel ?? session.title) : session.title
          const start = title.toLowerCase().indexOf(folded)
          const hits = contentHits(session.id, folded)
          if (start < 0 && hits.length === 0) return []
          // "Bug fix" searched for "fix" gives the indices 4, 5 and 6. With two content hits at
          // place 3 it scores 10001.997, while five hits without a title match at place 0 score 5.
          return {
            session,
            matchKind: start < 0 ? 'content' : hits.length > 0 ? 'both' : 'title',
            titleMatchIndices: start < 0 ? [] : Array.from(folded, (_, at) => start + at),
            titleScore: start < 0 ? null : 1,
            contentHit: hits.at(-1) ?? null,
            contentHits: hits.slice(-5),
            // A title says more than a word somewhere inside; among equals the newer one leads.
            rankScore: (start < 0 ? 0 : 10_000) + hits.length - place / 1_000,
          }
        })
      // Both activity orders lean on the store's own order: descending leaves it as it is,
      // ascending turns it round.
      if (sortBy !== 'activityDesc' && sortBy !== 'activityAsc') results.sort((a, b) => b.rankScore - a.rankScore)
      else if (sortBy === 'activityAsc') results.reverse()
      // poolCapped is true only if matches were cut off: 51 at a limit of 50, but not 50.
      return {
        query: wanted,
        results: results.slice(0, most),
        vectorUsed: false,
        vectorSkipReason: null,
        poolCapped: results.length > most,
      }
    }),
  ]
}

function filterOf({ agentKind, lastActivity, status, workingDirs }: Record<string, unknown>, now: number) {
  // Without a list of folders every place fits; an empty list fits none. Both sides are collapsed,
  // so they compare in the same form.
  const folders = Array.isArray(workingDirs)
    ? texts(workingDirs, 'workingDirs').map(collapseWorktreeDirForGrouping)
    : null
  // An unknown or absent period sets no limit. A session whose updatedAt can't be read still drops
  // out, as comparing NaN gives false.
  const period = PERIODS[String(lastActivity)] ?? Number.POSITIVE_INFINITY
  const isFree = (value: unknown) => value === undefined || value === null || value === 'all'
  return (session: SessionRecord) => {
    const folder = sessionProjectDirectory(session as Parameters<typeof sessionProjectDirectory>[0])
    return (
      (isFree(agentKind) || session.agentKind === agentKind) &&
      (isFree(status) || session.status === status) &&
      now - Date.parse(session.updatedAt) <= period &&
      (folders === null || (folder !== null && folders.includes(collapseWorktreeDirForGrouping(folder))))
    )
  }
}

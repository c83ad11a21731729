/*
 * Joins the answers of several computers into one sorted and shortened list. Hits are first
 * gathered by key, keeping the best one for each, then sorted, and cut to the limit last, so that
 * the limit applies to the joined list. Flags about the search are true if they are true for one
 * of the answers.
 */
import { compareSessionListStrings } from '../tasks/session-list-collator'
import { isHiddenMakeSession, searchActivityMs } from './search-filters'
import {
  type ConversationSearchResponse,
  type ConversationSearchResult,
  type ConversationSearchSort,
  conversationSearchResultKey,
} from './search-types'

type Compare = (a: ConversationSearchResult, b: ConversationSearchResult) => number

const latestFirst: Compare = (a, b) => searchActivityMs(b.session) - searchActivityMs(a.session)
/**
 * 1 for a match in the title or in both, 0 for one in the content alone. It is compared first, so
 * a title hit with rank 0.2 still comes before a content hit with rank 0.9.
 */
const isTitleHit = ({ matchKind }: ConversationSearchResult) => Number(matchKind !== 'content')
const byRelevance: Compare = (a, b) =>
  isTitleHit(b) - isTitleHit(a) ||
  b.rankScore - a.rankScore ||
  latestFirst(a, b) ||
  compareSessionListStrings(a.session.id, b.session.id)
const ORDERS: Record<ConversationSearchSort, Compare> = {
  relevance: byRelevance,
  activityDesc: (a, b) => latestFirst(a, b) || byRelevance(a, b),
  activityAsc: (a, b) => latestFirst(b, a) || byRelevance(a, b),
}

/** The answers of all computers as one list, each hit once. */
export function mergeConversationSearchFanout(
  pages: readonly ConversationSearchResponse[],
  limit: number,
  sortBy: ConversationSearchSort = 'relevance',
): ConversationSearchResponse {
  const best = new Map<string, ConversationSearchResult>()
  for (const result of pages.flatMap(({ results }) => results)) {
    if (isHiddenMakeSession(result.session)) continue
    const key = conversationSearchResultKey(result)
    // On equal rank the hit met first stays, so the order of the pages decides between such
    // duplicates.
    const known = best.get(key)
    if (!known || result.rankScore > known.rankScore) best.set(key, result)
  }
  // The query is that of the first page, or empty without pages. A limit of 0 or less still lets
  // one hit through.
  return {
    query: pages[0]?.query ?? '',
    results: [...best.values()].sort(ORDERS[sortBy] ?? byRelevance).slice(0, Math.max(1, limit)),
    vectorUsed: pages.some(({ vectorUsed }) => vectorUsed),
    vectorSkipReason: pages.find(({ vectorSkipReason }) => vectorSkipReason)?.vectorSkipReason ?? null,
    poolCapped: pages.some(({ poolCapped }) => poolCapped),
  }
}

import type { RemoteSession } from '@/sessions/store/remote-session'
import type { HomeLastActivityFilter, HomeVendorFilter } from '../preferences/home-filters'

/** A computer to search. */
export interface ConversationSearchOrigin {
  readonly deviceId: string
  readonly deviceName: string | null
  /** Otherwise only what the phone remembers of it is searched. */
  readonly reachable: boolean
  /** Narrows the search to these folders. */
  readonly workingDirs: readonly string[] | null
}

export type ConversationSearchSort = 'relevance' | 'activityDesc' | 'activityAsc'
export type ConversationSearchStatus = 'all' | 'active' | 'archived'
/** What a menu or an older record says, as a status that can be searched. */
export const conversationSearchStatusFilter = (value: unknown): ConversationSearchStatus =>
  value === 'active' || value === 'archived' ? value : 'all'
export interface ConversationSearchFilters {
  readonly agentKind?: HomeVendorFilter
  readonly lastActivity?: HomeLastActivityFilter
  readonly status?: ConversationSearchStatus
  readonly workingDirs?: readonly string[] | null
}
export interface ConversationSearchRequest {
  readonly query: string
  readonly limit?: number
  readonly semanticMode?: 'keyword'
  readonly sortBy?: ConversationSearchSort
  readonly unnamedLabel?: string
  readonly filters?: ConversationSearchFilters
}

export interface ConversationSearchResult {
  readonly session: RemoteSession
  readonly matchKind: 'title' | 'content' | 'both'
  readonly titleMatchIndices: readonly number[]
  readonly titleScore: number | null
  readonly contentHit: { readonly preview?: string; readonly messageClientId?: string } | null
  readonly contentHits: readonly unknown[]
  /** The higher, the earlier. */
  readonly rankScore: number
}
export interface ConversationSearchResponse {
  readonly query: string
  readonly results: readonly ConversationSearchResult[]
  readonly vectorUsed: boolean
  readonly vectorSkipReason: string | null
  readonly poolCapped: boolean
}

export const emptyConversationSearchResponse = (query = ''): ConversationSearchResponse => ({
  query,
  results: [],
  vectorUsed: false,
  vectorSkipReason: null,
  poolCapped: false,
})

/** The same session on two computers is two hits. */
export const conversationSearchResultKey = ({ session }: ConversationSearchResult): string =>
  `${session.deviceLinkDeviceId ?? 'local'}:${session.id}`
export const conversationSearchSessionCacheKey = (session: RemoteSession): string =>
  `${session.canonicalDeviceId || session.deviceLinkDeviceId || 'local'}:${session.id}`

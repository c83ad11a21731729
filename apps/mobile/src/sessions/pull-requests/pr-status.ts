import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { asRecord, readInteger, readText } from '@/lib/read-record'

/** A pull request that a session works on. Without a provider it stands on the public code host. */
export interface PrReference {
  readonly owner: string
  readonly repo: string
  readonly prNumber: number
  readonly provider?: string
  readonly host?: string
}
interface PrChecks {
  readonly total: number
  readonly failed: number
  readonly passed: number
  readonly pending: number
  readonly skipped: number
}
/** What the code host says of it, or why it said nothing. */
export type PrStatus = PrReference &
  (
    | {
        readonly ok: true
        readonly status: 'open' | 'draft' | 'merged' | 'closed'
        readonly conflicts?: boolean
        readonly checks?: PrChecks | null
        /** Null when it is not known. */
        readonly unresolvedCount?: number | null
        readonly mergeState?: string | null
        readonly reviewDecision?: string | null
      }
    | { readonly ok: false; readonly reason: 'unsupported' | 'fetch-failed' }
  )

export const PUBLIC_CODE_HOST = 'github.com'
export const MAX_STATUS_QUERIES = 3
export const PR_STATUS_REFRESH_INTERVAL_MS = 90_000

/** Computers may write null where there is no provider or host. */
export function isPrReference(value: unknown): value is PrReference {
  const { owner, repo, prNumber, provider, host } = asRecord(value) ?? {}
  const isAbsentOrText = (part: unknown) => part == null || typeof part === 'string'
  return (
    readText(owner) !== null &&
    readText(repo) !== null &&
    readInteger(prNumber, 1) !== null &&
    isAbsentOrText(provider) &&
    isAbsentOrText(host)
  )
}

const isMergeRequest = ({ provider }: Pick<PrReference, 'provider'>): boolean => provider === 'gitlab'

export const prStatusQuery = ({ owner, repo, prNumber, provider, host }: PrReference): PrReference => ({
  owner,
  repo,
  prNumber,
  ...(isMergeRequest({ provider }) && { provider, host }),
})

/** Equal for everything that speaks of the same pull request. */
export const prStatusKey = ({ provider, host, owner, repo, prNumber }: PrReference): string =>
  `${provider ?? 'github'}:${(host ?? PUBLIC_CODE_HOST).toLowerCase()}/${owner.toLowerCase()}/${repo.toLowerCase()}#${prNumber}`

export const prNumberLabel = (pr: PrReference): string => `${isMergeRequest(pr) ? '!' : '#'}${pr.prNumber}`

export const prKindLabel = (pr: PrReference): string => (isMergeRequest(pr) ? 'MR' : 'PR')

export type PrStatusCall = (channel: string, args: unknown[]) => Promise<unknown>

/** Asks a computer, which asks the code hosts. Merge requests that cannot be read become failure records. */
export async function remotePrStatuses(
  queries: readonly PrReference[],
  sessionId: string,
  call: PrStatusCall,
  onMergeRequestFailure?: (error: unknown) => void,
): Promise<PrStatus[]> {
  const ask = async (channel: string, group: readonly PrReference[]) => {
    const reply = group.length > 0 ? await call(channel, [{ sessionId, queries: group }]) : null
    return Array.isArray(reply) ? (reply.filter(isPrReference) as PrStatus[]) : []
  }
  const isPublic = ({ provider }: PrReference) => (provider ?? 'github') === 'github'
  const statuses = await ask('git-context:pr-status', queries.filter(isPublic))
  const mergeRequests = queries.filter(isMergeRequest)
  try {
    return [...statuses, ...(await ask('git-context:mr-status', mergeRequests))]
  } catch (error) {
    onMergeRequestFailure?.(error)
    const reason = UNSUPPORTED_CODES.includes(remoteErrorCode(error) ?? '') ? 'unsupported' : 'fetch-failed'
    return [...statuses, ...mergeRequests.map((query) => ({ ...query, ok: false, reason }) as const)]
  }
}
const UNSUPPORTED_CODES = ['DEVICE_LINK_CHANNEL_NOT_ALLOWED', 'CHANNEL_NOT_ALLOWED', 'UNSUPPORTED_CAPABILITY']

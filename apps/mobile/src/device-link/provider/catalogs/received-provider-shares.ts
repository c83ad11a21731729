/*
 * Reads the user's computer's reply about lent providers into checked records. The list is cut to
 * size, then each entry is read on its own, so one bad share doesn't cost the others. Helpers for
 * required text throw, which discards the share, while those for the avatar and the favorite
 * source return null, which loses only that detail.
 */
import { providerShareIdentifier, sharedTaskDeviceId } from 'tamber-shared/identifiers'
import { type ProviderShareFavoriteSource, providerShareFavoriteSource } from 'tamber-shared/model-favorites'
import { scrubProviderShareLabel, scrubSharedProviderCatalog } from 'tamber-shared/sharing/shared-provider-scrubbing'
import { parseUrl } from '@/lib/parse-url'
import { asRecord, readFitting, readOneOf, type UnknownRecord } from '@/lib/read-record'

export const PROVIDER_SHARE_RECEIVED_CATALOGS_CHANNEL = 'tamber:provider-share:received-catalogs'
/**
 * The cut comes before the reading, so bad entries use up places: of 70 shares with 2 bad ones
 * among the first 64, 62 remain.
 */
const MAX_SHARES = 64
const MAX_AVATAR_URL_LENGTH = 2048

/** A provider that somebody else lends the user, as the user's own computer reports it. */
export interface ReceivedProviderShareCatalog {
  /** "share:" and the share id: pickers list the share under it, like a computer. */
  agentDeviceId: string
  shareId: string
  providerId: string
  providerLabel: string
  deviceName: string
  owner: { displayName: string; avatarUrl: string | null }
  status: 'active' | 'paused'
  hostOnline: boolean
  favoriteSource?: ProviderShareFavoriteSource
  /**
   * Scrubbed but not checked for shape; whoever reads it must still do that.
   */
  catalog: unknown
}

export function parseProviderShareReceivedCatalogs(reply: unknown): ReceivedProviderShareCatalog[] {
  const shares = asRecord(reply)?.shares
  return Array.isArray(shares) ? readFitting(shares.slice(0, MAX_SHARES), readShare) : []
}

function readShare(value: unknown): ReceivedProviderShareCatalog | null {
  const share = asRecord(value)
  if (!share) return null
  try {
    const shareId = providerShareIdentifier(share.shareId)
    // The two ids must agree, for later lists are matched by agentDeviceId: a share id s1 requires
    // exactly "share:s1".
    if (share.agentDeviceId !== `share:${shareId}`) return null
    const owner = asRecord(share.owner) ?? {}
    const providerId = readLine(share.providerId, 256)
    const favoriteSource = readFavoriteSource(share, shareId, providerId)
    // Any status but "paused" reads as active, whereas hostOnline needs a literal true.
    return {
      agentDeviceId: share.agentDeviceId,
      shareId,
      providerId,
      providerLabel: scrubProviderShareLabel(readLine(share.providerLabel, 256)),
      deviceName: readLine(sharedTaskDeviceId(share.deviceName), 256),
      owner: { displayName: readLine(owner.displayName, 128), avatarUrl: readAvatarUrl(owner.avatarUrl) },
      status: share.status === 'paused' ? 'paused' : 'active',
      hostOnline: share.hostOnline === true,
      ...(favoriteSource && { favoriteSource }),
      catalog: scrubSharedProviderCatalog(share.catalog) ?? null,
    }
  } catch {
    return null
  }
}

/**
 * The source must name the same share and provider as the entry around it; otherwise the share is
 * kept without the field.
 */
function readFavoriteSource(
  share: UnknownRecord,
  shareId: string,
  providerId: string,
): ProviderShareFavoriteSource | null {
  const source = asRecord(share.favoriteSource)
  const region = readOneOf(asRecord(source?.owner)?.region, ['cn', 'global'])
  if (!source || !region || source.shareId !== shareId || source.providerId !== providerId) return null
  try {
    const parsed = { shareId, memberId: providerShareIdentifier(source.memberId), providerId, owner: { region } }
    // Called for its check alone: the result is dropped, and a throw turns the source into null.
    providerShareFavoriteSource(parsed)
    return parsed
  } catch {
    return null
  }
}

/**
 * Returns the text as it came, untrimmed. Blank text, a line break, a tab or one character over
 * the limit throws; text of exactly maxLength passes.
 */
function readLine(value: unknown, maxLength: number): string {
  const isLine =
    typeof value === 'string' &&
    value.length <= maxLength &&
    value.trim() !== '' &&
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what the test is for
    !/[\u0000-\u001f\u007f]/.test(value)
  if (!isLine) throw new Error('Invalid provider share catalog text')
  return value
}

/**
 * Returns null instead of throwing, because a share without a picture is still usable.
 */
function readAvatarUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_AVATAR_URL_LENGTH) return null
  return parseUrl(value)?.protocol === 'https:' ? value : null
}

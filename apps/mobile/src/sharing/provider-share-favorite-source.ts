/**
 * Turns a shared provider's ids into one string key. The JSON array keeps the parts distinct even
 * when an id holds a comma or a colon.
 */
export const PROVIDER_SHARE_FAVORITE_SOURCE_MAX_LENGTH = 2048

export interface ProviderShareFavoriteSource {
  shareId: string
  memberId: string
  providerId: string
  owner: { region: string }
}

/** The text under which a favourite names a provider that somebody shares. */
export function providerShareFavoriteSource(source: ProviderShareFavoriteSource): string {
  const { shareId, memberId, providerId, owner } = source
  const text = `provider-share-favorite:${JSON.stringify([shareId, memberId, providerId, owner.region])}`
  // The limit counts the prefix too. An empty region is accepted, an empty id is not.
  if (!shareId || !memberId || !providerId || text.length > PROVIDER_SHARE_FAVORITE_SOURCE_MAX_LENGTH) {
    throw new Error('Invalid shared favorite source')
  }
  return text
}

import { rowAgentKind } from 'tamber-shared/agent-kind'
import type { ModelFavoriteMutation, RemoteModelFavorite } from 'tamber-shared/model-favorites'
import type { MobileModelConfig, MobileModelFavorite } from '../unified/model-config'

/** A favorite as the phone works with it. */
export const mobileFavorite = (favorite: RemoteModelFavorite): MobileModelFavorite => ({
  ...favorite,
  agent: favorite.agent === 'cc' ? 'claude-code' : favorite.agent,
  effort: favorite.effort ?? '',
  fast: favorite.fast ?? false,
})

const itemOf = ({ providerId, modelId, agent, effort, fast }: MobileModelConfig) => ({
  providerId,
  modelId,
  agent: rowAgentKind(agent),
  ...(effort ? { effort } : {}),
  // Older computers know a single word for both speeds.
  ...(fast ? { fast: true as const } : {}),
})

/** What the user does with one favorite. `held` is the favorite as it was when they decided, not as it may be by now. */
export type FavoriteChange =
  | { add: MobileModelConfig }
  | { update: MobileModelConfig; held: RemoteModelFavorite }
  | { remove: RemoteModelFavorite }

export function mobileFavoriteMutation(change: FavoriteChange): ModelFavoriteMutation {
  if ('add' in change) return { kind: 'add', item: itemOf(change.add) }
  if ('remove' in change) return { kind: 'remove', expected: change.remove }
  const { update, held } = change
  // The model keeps the name under which it was saved: agents name it each in their own way.
  const item = itemOf({ ...update, providerId: held.providerId, modelId: held.modelId })
  return { kind: 'update', expected: held, item }
}

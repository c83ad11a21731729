/*
 * Builds the menu that chooses what the home shows, all computers, a collection or one computer,
 * and reads the chosen id back. Computers and the entry for all use their filter's own id,
 * collections a prefixed one, and parseHomeScopePullDownAction tells them apart by that prefix.
 */
import { serializeRemoteResourceTargets } from '@/resources/remote-collection-rows'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import { canBrowseMobileHomeDevice } from '../list/home-device-filters'
import type { MobileHomeDeviceFilter } from '../list/home-presentation-types'

/**
 * Filter ids must not begin with this, or choosing a computer would be read as opening a
 * collection.
 */
export const HOME_SCOPE_COLLECTION_PREFIX = 'scope.collection:'

/** A collection of the computers that the home offers as a list of its own. */
export interface HomeScopeCollection {
  readonly id: string
  readonly title: string
  readonly targets: readonly { readonly deviceId: string; readonly deviceName: string }[]
}

/**
 * A null deviceId marks the entry for all computers, of which the first is kept; computers that
 * cannot be browsed are left out.
 */
function scopeEntries(filters: readonly MobileHomeDeviceFilter[]) {
  return {
    all: filters.filter(({ deviceId }) => deviceId === null).slice(0, 1),
    computers: filters.filter((filter) => filter.deviceId !== null && canBrowseMobileHomeDevice(filter)),
  }
}

export function buildHomeScopePullDownActions(
  filters: readonly MobileHomeDeviceFilter[],
  allLabel: string,
  collections: readonly HomeScopeCollection[] = [],
): PullDownMenuAction[] {
  const { all, computers } = scopeEntries(filters)
  const checkable = ({ id, selected }: MobileHomeDeviceFilter, title: string): PullDownMenuAction => ({
    id,
    title,
    state: selected ? 'on' : 'off',
  })
  // Collections have no on or off state, since they open a screen and are not a selection.
  return [
    ...all.map((filter) => checkable(filter, allLabel)),
    ...collections.map(({ id, title }) => ({ id: HOME_SCOPE_COLLECTION_PREFIX + id, title })),
    ...computers.map((filter) => checkable(filter, filter.label)),
  ]
}

export type HomeScopeAction = { kind: 'select'; filterId: string } | { kind: 'collection'; collectionId: string }

export const parseHomeScopePullDownAction = (id: string): HomeScopeAction =>
  id.startsWith(HOME_SCOPE_COLLECTION_PREFIX)
    ? { kind: 'collection', collectionId: id.slice(HOME_SCOPE_COLLECTION_PREFIX.length) }
    : { kind: 'select', filterId: id }

export const homeScopeCollections = (
  collections: readonly HomeScopeCollection[],
  withoutId: string,
): HomeScopeCollection[] => collections.filter(({ id }) => id !== withoutId)

/** A collection has a screen of its own. */
export function openHomeRemoteCollection<Collection extends HomeScopeCollection>(
  { id, title, targets }: Collection,
  navigate: (route: { pathname: '/resources/[collectionId]'; params: Record<string, string> }) => void,
): void {
  // Route parameters are strings, so the list of targets has to be serialized.
  const params = { collectionId: id, title, targets: serializeRemoteResourceTargets(targets) }
  navigate({ pathname: '/resources/[collectionId]', params })
}

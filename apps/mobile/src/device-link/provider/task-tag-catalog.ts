import { normalizeTaskTags, type TaskTag } from '@/labels/tasks/task-tags'
import { LruCache } from '@/lib/lru-cache'

const MAX_CATALOGS = 32
const MAX_TAGS = 256

/** The tags that a computer knows. Without colours the computer has not said which it supports. */
export interface TaskTagCatalog {
  tags: TaskTag[]
  supportedColors?: string[]
}

const catalogs = new LruCache<string, TaskTagCatalog>({ maxEntries: MAX_CATALOGS })
const generations = new Map<string, number>()
let epoch = 0

/** Nothing is kept while no account is signed in. */
export function writeTaskTagCatalog(
  ownerId: string | null | undefined,
  deviceId: string,
  tags: unknown,
  supportedColors?: string[],
): TaskTagCatalog | undefined {
  if (!ownerId) return undefined
  const key = keyOf(ownerId, deviceId)
  const known = catalogs.peek(key)
  const next = normalizeTaskTags(tags, MAX_TAGS)
  const colors = supportedColors ?? known?.supportedColors
  const catalog: TaskTagCatalog = {
    // The old list, when nothing changed, saves those who show it from drawing again.
    tags: known && sameTaskTags(known.tags, next) ? known.tags : next,
    ...(colors && { supportedColors: colors }),
  }
  catalogs.set(key, catalog)
  return catalog
}

export function readTaskTagCatalog(ownerId: string | null | undefined, deviceId: string): TaskTagCatalog | undefined {
  return ownerId && deviceId ? catalogs.peek(keyOf(ownerId, deviceId)) : undefined
}

export function sameTaskTags(a: readonly TaskTag[], b: readonly TaskTag[]): boolean {
  return a.length === b.length && a.every((tag, at) => contentOf(tag) === contentOf(b[at] as TaskTag))
}

/** Moves when an answer still on its way must not be written any more. */
export function taskTagCacheGeneration(deviceId: string): string {
  return `${epoch}:${generations.get(deviceId) ?? 0}`
}

export function evictTaskTagCatalog(deviceId: string): void {
  generations.set(deviceId, (generations.get(deviceId) ?? 0) + 1)
  for (const key of [...catalogs.keys()]) if (JSON.parse(key)[1] === deviceId) catalogs.delete(key)
}

export function resetTaskTagCatalogCache(): void {
  epoch++
  generations.clear()
  catalogs.clear()
}

function keyOf(ownerId: string, deviceId: string): string {
  return JSON.stringify([ownerId, deviceId])
}

function contentOf(tag: TaskTag): string {
  const { id, name, nameCustomized = false, color, revision, sortOrder, favoriteOrder } = tag
  return JSON.stringify([id, name, nameCustomized, color, revision, sortOrder, favoriteOrder])
}

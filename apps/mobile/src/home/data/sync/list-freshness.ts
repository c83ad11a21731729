/** After a longer absence all lists are read again. */
export const HOME_LIST_FOCUS_REUSE_MAX_MS = 600_000

export interface HomeListFreshnessToken {
  readonly epoch: number
  readonly invalidation: number
}
interface FreshMark extends HomeListFreshnessToken {
  /** Of a list that was cut off: it holds only until something changes in it. */
  boundedListEpoch: number | null
}
export type HomeListFreshness = ReturnType<typeof createHomeListFreshness>

/** Remembers which computers' lists are known to be current. */
export function createHomeListFreshness() {
  let epoch = 0
  const invalidations = new Map<string, number>()
  const marks = new Map<string, FreshMark>()
  const capture = (deviceId: string): HomeListFreshnessToken => ({
    epoch,
    invalidation: invalidations.get(deviceId) ?? 0,
  })
  const isCurrent = (deviceId: string, token: HomeListFreshnessToken) =>
    token.epoch === epoch && token.invalidation === (invalidations.get(deviceId) ?? 0)
  const invalidateAll = () => {
    epoch += 1
    marks.clear()
  }
  return {
    /** Taken before a list is read; what changed since makes the answer worthless. */
    capture,
    markFresh(deviceId: string, token: HomeListFreshnessToken, boundedListEpoch: number | null = null): void {
      if (isCurrent(deviceId, token)) marks.set(deviceId, { ...token, boundedListEpoch })
      else marks.delete(deviceId)
    },
    isFresh(deviceId: string, listMutationEpoch: number): boolean {
      const mark = marks.get(deviceId)
      if (!mark || !isCurrent(deviceId, mark)) return false
      return mark.boundedListEpoch === null || mark.boundedListEpoch === listMutationEpoch
    },
    invalidate(deviceId: string): void {
      invalidations.set(deviceId, (invalidations.get(deviceId) ?? 0) + 1)
      marks.delete(deviceId)
    },
    invalidateAll,
    clear(): void {
      invalidateAll()
      invalidations.clear()
    },
  }
}

export type HomeListFocusReturnPlan = { kind: 'full' } | { kind: 'refill'; deviceIds: string[] }

/** What to read when the user comes back to the list: everything, or only what may have changed. */
export function planHomeListFocusReturn(input: {
  blurredAt: number | null
  now: number
  forceFull: boolean
  lastSyncedAt: number | null
  deviceIds: readonly string[]
  freshness: Pick<HomeListFreshness, 'isFresh'>
  listMutationEpoch: (deviceId: string) => number
}): HomeListFocusReturnPlan {
  const { blurredAt, now, forceFull, lastSyncedAt, deviceIds, freshness, listMutationEpoch } = input
  const away = blurredAt === null ? Number.NaN : now - blurredAt
  const isShort = away >= 0 && away < HOME_LIST_FOCUS_REUSE_MAX_MS
  if (forceFull || lastSyncedAt === null || !isShort) return { kind: 'full' }
  return { kind: 'refill', deviceIds: deviceIds.filter((id) => !freshness.isFresh(id, listMutationEpoch(id))) }
}

import { useCallback, useMemo, useRef, useState } from 'react'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { MAIN_SURFACES } from './pages/page-run'

/** How deep the user stands: in what is known of a plugin, its settings, its readme, or one of its pages. */
export type PluginStep = { kind: 'detail' | 'settings' | 'readme' } | { kind: 'page'; surface: string }
export interface PluginPlace {
  row: RemoteCollectionRow
  steps: readonly PluginStep[]
}
const DETAIL: PluginStep = { kind: 'detail' }

/** The page that a tap on a plugin opens; null when it has none that can be opened now. */
export function mainSurfaceOf({ item }: RemoteCollectionRow, surface?: string): string | null {
  const wanted = surface ? [surface] : MAIN_SURFACES
  const action = wanted.flatMap((name) => item.actions?.find(({ id }) => id === `open:${name}`) ?? [])[0]
  return action && !action.disabled ? action.id.slice('open:'.length) : null
}

/** Where the user is on the plugins screen, and the way back, one step at a time. */
export function usePluginPlace(isReachable: (row: RemoteCollectionRow) => boolean) {
  const [place, setPlace] = useState<PluginPlace | null>(null)
  /** The open page's own way back. */
  const pageBack = useRef<(() => void) | null>(null)
  const [hasPageBack, setHasPageBack] = useState(false)
  const latest = useRef(isReachable)
  latest.current = isReachable

  const go = useCallback((row: RemoteCollectionRow, steps: readonly PluginStep[]) => {
    pageBack.current = null
    setPlace({ row, steps })
  }, [])
  const showDetail = useCallback((row: RemoteCollectionRow) => go(row, [DETAIL]), [go])
  const open = useCallback(
    (row: RemoteCollectionRow, surface?: string, from: readonly PluginStep[] = []) => {
      const found = latest.current(row) ? mainSurfaceOf(row, surface) : null
      go(row, found ? [...from, { kind: 'page', surface: found }] : [DETAIL])
    },
    [go],
  )
  const enter = useCallback((step: PluginStep) => {
    setPlace((before) => before && { ...before, steps: [...before.steps, step] })
  }, [])
  /** Whatever the page says: one that never comes to its beginning would keep the user for good. */
  const leaveStep = useCallback(() => {
    pageBack.current = null
    setPlace((before) => (before && before.steps.length > 1 ? { ...before, steps: before.steps.slice(0, -1) } : null))
  }, [])
  const leave = useCallback(() => (pageBack.current ? pageBack.current() : leaveStep()), [leaveStep])
  const close = useCallback(() => {
    pageBack.current = null
    setPlace(null)
  }, [])
  const registerBack = useCallback((handler: (() => void) | null) => {
    pageBack.current = handler
    setHasPageBack(handler !== null)
  }, [])
  return useMemo(
    () => ({ place, hasPageBack, showDetail, open, enter, leave, leaveStep, close, registerBack }),
    [place, hasPageBack, showDetail, open, enter, leave, leaveStep, close, registerBack],
  )
}

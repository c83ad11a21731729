/*
 * Decides where the order of projects is kept, and changes it when the user picks a sorting or
 * drops a header. With one computer selected and its order reachable, that computer gets the
 * order; otherwise it goes into the phone's view preferences. Both `choose` and `drop` work out a
 * complete order first and pass it to `write`, which falls back to the phone if the computer turns
 * out to keep none.
 */
import { useCallback } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { useDisplayedProjectOrder } from '../../data/list/use-home-list'
import {
  reorderHostProjects,
  useHostProjectOrders,
  writeHostProjectOrder,
} from '../../data/projects/host-project-orders'
import {
  reorderVisibleProjectByDropIndex,
  resolveVirtualizedDropIndex,
  snapshotManualProjectOrder,
} from '../../data/projects/manual-project-order'
import { isHostProjectOrderReachable } from '../../data/projects/project-order-scope'
import type { HomeView, HomeViewChange } from '../view/home-view'

interface OrderInput {
  view: HomeView
  selectedDeviceId: string | null
  presentation: MobileHomePresentation
  /** The projects on the screen, from top to bottom. */
  visibleKeys: readonly string[]
}

/** One computer's projects are ordered at that computer, those of all of them on this phone. */
export function useProjectOrder({ view, selectedDeviceId, presentation, visibleKeys }: OrderInput) {
  const { change, preferences } = view
  const { invoke } = useDeviceLinkOperations()
  const shown = useDisplayedProjectOrder(preferences, selectedDeviceId)
  const snapshot = useHostProjectOrders().get(selectedDeviceId ?? '')
  // Null stands for an order kept on the phone, be it that no computer is selected or that its
  // order cannot be reached.
  const hostDeviceId = selectedDeviceId && isHostProjectOrderReachable(snapshot) ? selectedDeviceId : null

  /** A computer that keeps no order leaves it to the phone. */
  const write = useCallback(
    async (order: Required<Pick<HomeViewChange, 'projectOrder' | 'manualProjectOrder'>>) => {
      // Taken before the wait, so that an order does not end up in the preferences of an account
      // that signed in meanwhile.
      const owner = getMobileAuthOwner()
      const { projectOrder, manualProjectOrder } = order
      const written = hostDeviceId
        ? await writeHostProjectOrder(invoke, hostDeviceId, [...manualProjectOrder], projectOrder)
        : 'unavailable'
      // Any other outcome of the write leaves the phone's own order untouched.
      if (written === 'unavailable' && isMobileAuthOwnerCurrent(owner)) change(order)
    },
    [hostDeviceId, invoke, change],
  )

  /** An order of one's own begins as the projects stand now. */
  const choose = useCallback(
    (projectOrder: 'activity' | 'custom') => {
      const held = shown.manualProjectOrder
      // At a computer, choosing `custom` starts from what is on the screen each time. On the phone
      // it does so just while no order is held, and an earlier one comes back otherwise.
      const begins = projectOrder === 'custom' && (hostDeviceId !== null || held.length === 0)
      const projects = presentation.projects.filter(({ kind }) => kind !== 'zephyn-make').map(({ key }) => key)
      void write({
        projectOrder,
        manualProjectOrder: begins ? snapshotManualProjectOrder(visibleKeys, projects) : held,
      })
    },
    [shown, hostDeviceId, presentation, visibleKeys, write],
  )

  const drop = useCallback(
    (projectKey: string, drawnKeys: readonly string[], hoverIndex: number) => {
      // The index counts the headers that were measured, which may be fewer than all visible
      // projects, so it is first translated into a place in the full list.
      const at = resolveVirtualizedDropIndex(visibleKeys, drawnKeys, projectKey, hoverIndex)
      if (at === null) return
      const manualProjectOrder = hostDeviceId
        ? reorderHostProjects(hostDeviceId, visibleKeys, projectKey, at)
        : reorderVisibleProjectByDropIndex(shown.manualProjectOrder, visibleKeys, projectKey, at)
      // A drop switches to `custom`, even from sorting by activity, since the new place would not
      // show otherwise. Without a resulting order nothing is written.
      if (manualProjectOrder) void write({ projectOrder: 'custom', manualProjectOrder })
    },
    [visibleKeys, hostDeviceId, shown, write],
  )
  return { projectOrder: shown.projectOrder, choose, drop }
}

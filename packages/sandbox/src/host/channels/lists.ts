/*
 * Serves what is arranged on the computer out of the store, with defaults where nothing was saved
 * yet. Only the project order can be changed here: the request is checked against the current
 * owner, stored, pushed to the phones and returned. Schedules, remote resources and the composer
 * list are always answered as empty.
 */
import { fields } from '../arguments.ts'
import type { ChannelGroup } from '../channel.ts'
import { invalidRequest, outdated } from '../refusal.ts'

interface ProjectOrder {
  manualProjectOrder: string[]
  projectOrder: 'activity' | 'custom'
}
const UNSORTED: ProjectOrder = { manualProjectOrder: [], projectOrder: 'activity' }

/** What people arranged on the computer: the order of projects, their other names, tags, schedules. */
export const listChannels: ChannelGroup = ({ store, push, ownerStamp }) => {
  // Reads the store on each call, so the push and the answer after a change both show the new
  // order.
  const projectOrder = () => ({
    authoritative: true,
    available: true,
    ...store.value('project order', UNSORTED),
    ownerStamp,
  })
  return {
    'sidebar-settings:get-project-order': projectOrder,
    'sidebar-settings:apply-project-order': ([request]) => {
      const { dataOwnerId, ownerGeneration, manualProjectOrder, projectOrder: order } = fields(request)
      // Both parts of the stamp must match: a request made under generation 3 is refused once the
      // computer is at 4, so an order meant for an earlier owner is not stored.
      if (dataOwnerId !== ownerStamp.dataOwnerId || ownerGeneration !== ownerStamp.ownerGeneration)
        throw outdated('Another account is signed in on this computer')
      if (!Array.isArray(manualProjectOrder) || (order !== 'activity' && order !== 'custom'))
        throw invalidRequest('Not a project order')
      store.setValue('project order', { manualProjectOrder, projectOrder: order })
      push('sidebar-settings:project-order-changed', projectOrder(), ownerStamp)
      return projectOrder()
    },
    'sidebar-settings:get-project-aliases': () => ({
      aliases: store.value('project aliases', []),
      platform: 'linux',
      ownerStamp,
    }),
    'local-db:task-tags:execute': ([request]) => {
      if (fields(request).action !== 'list') throw invalidRequest('Unknown action')
      return { tags: store.value('tags', []) }
    },
    'tamber:schedule:list': () => [],
    'tamber:schedule:list-sidebar-index-runs': () => ({ runs: [] }),
    'tamber:remote-resources:manifest': () => ({ collections: [] }),
    'wisps:composer-list': () => [],
  }
}

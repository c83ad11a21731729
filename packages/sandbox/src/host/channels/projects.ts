/*
 * Keeps the order of the projects and reads out their aliases, both from the store under fixed
 * keys. A new order passes the owner check, replaces the stored one, is pushed to the phones and
 * goes back to the caller in the shape that a read gives.
 */
import { HOST } from 'tamber-shared/channels'
import { outdated } from '../refusal.ts'
import { fields, oneOf, texts } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

interface ProjectOrder {
  manualProjectOrder: string[]
  projectOrder: 'activity' | 'custom'
}
export interface ProjectAlias {
  projectKey: string
  alias: string
}

/** How the computer's owner arranged and named the projects. */
export const projectChannels: ChannelGroup = ({ store, push, ownerStamp }) => {
  // Until an order is stored this yields an empty list by activity. The spread carries whatever
  // the stored value holds into the answer.
  const order = () => ({
    authoritative: true,
    available: true,
    ...store.value<ProjectOrder>('project order', { manualProjectOrder: [], projectOrder: 'activity' }),
    ownerStamp,
  })
  const aliases = () => store.value<ProjectAlias[]>('project aliases', [])
  return [
    serve('sidebar-settings:get-project-order', order),
    serve('sidebar-settings:apply-project-order', ([request]) => {
      const { dataOwnerId, ownerGeneration, manualProjectOrder, projectOrder } = fields(request)
      // The generation counts as well as the account: the right dataOwnerId with another
      // generation is refused before anything is written.
      if (dataOwnerId !== ownerStamp.dataOwnerId || ownerGeneration !== ownerStamp.ownerGeneration)
        throw outdated('Somebody else is signed in on this computer now')
      // A longer list is cut at 10,000 entries, not refused. Both fields are worked out before
      // setValue runs, so an error thrown on either leaves the old order in place.
      store.setValue('project order', {
        manualProjectOrder: texts(manualProjectOrder, 'manualProjectOrder').slice(0, 10_000),
        projectOrder: oneOf(projectOrder, 'projectOrder', ['activity', 'custom']),
      })
      // order() reads the store again, so this must follow setValue for the push to carry the new
      // order.
      push('sidebar-settings:project-order-changed', order(), ownerStamp)
      return order()
    }),
    serve(HOST.getProjectAliases, () => ({ aliases: aliases(), platform: 'linux', ownerStamp })),
    serve('local-db:project-aliases:list', aliases),
  ]
}

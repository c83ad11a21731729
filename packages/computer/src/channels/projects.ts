/*
 * Stores how projects are ordered and what they are called, and pushes each change made here.
 * Order and aliases have a store entry each, read afresh for every answer. Aliases are written
 * through nameProject, while the handlers here only list them; the order is both read and written
 * by the handlers.
 */
import { HOST } from 'tamber-shared/channels'
import type { Desktop } from '../desktop.ts'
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

const ALIASES = 'project aliases'

/** As the owner does in the computer's sidebar; without a name the project is called after its folder again. */
export function nameProject({ store, push, ownerStamp }: Desktop, path: string, alias: string | null): void {
  const projectKey = `local:${path}`
  // Taking the project's earlier entry out first leaves one alias for each project. A null or
  // empty alias then simply stays out of the list.
  const others = store.value<ProjectAlias[]>(ALIASES, []).filter((named) => named.projectKey !== projectKey)
  store.setValue(ALIASES, alias ? [...others, { projectKey, alias }] : others)
  push('local-db:project-aliases:changed', {}, ownerStamp)
}

/** How the computer's owner arranged and named the projects. */
export const projectChannels: ChannelGroup = ({ store, push, ownerStamp }) => {
  // A function, so that each call sees the stored order of that moment; until one is stored,
  // projects go by activity.
  const order = () => ({
    authoritative: true,
    available: true,
    ...store.value<ProjectOrder>('project order', { manualProjectOrder: [], projectOrder: 'activity' }),
    ownerStamp,
  })
  const aliases = () => store.value<ProjectAlias[]>(ALIASES, [])
  return [
    serve('sidebar-settings:get-project-order', order),
    serve('sidebar-settings:apply-project-order', ([request]) => {
      const { dataOwnerId, ownerGeneration, manualProjectOrder, projectOrder } = fields(request)
      // Both parts have to match the current owner, and this is checked before anything is
      // written, so an arrangement made for another owner changes nothing.
      if (dataOwnerId !== ownerStamp.dataOwnerId || ownerGeneration !== ownerStamp.ownerGeneration)
        throw outdated('Somebody else is signed in on this computer now')
      store.setValue('project order', {
        manualProjectOrder: texts(manualProjectOrder, 'manualProjectOrder').slice(0, 10_000),
        projectOrder: oneOf(projectOrder, 'projectOrder', ['activity', 'custom']),
      })
      // Sent after the store was written, because order reads from there and would otherwise
      // announce the old arrangement.
      push('sidebar-settings:project-order-changed', order(), ownerStamp)
      return order()
    }),
    serve(HOST.getProjectAliases, () => ({ aliases: aliases(), platform: 'linux', ownerStamp })),
    serve('local-db:project-aliases:list', aliases),
  ]
}

/*
 * Serves the plugins of a computer as one collection. Listing and describing read the facts of the
 * installed plugins, while `invoke` routes an action by its id. Ids with the management prefix go
 * to the management operations, the fixed ids are handled in the switch, and the rest are offered
 * to the plugins' pages. An action that finds no answer there either is refused as unknown.
 */
import { text } from '../channels/arguments.ts'
import { createPluginManagement } from '../plugins/management/management.ts'
import { described, listed, readmeOf } from '../plugins/management/plugin-facts.ts'
import { answerPluginPage } from '../plugins/pages.ts'
import { readMedia, readPreview } from '../plugins/shown-by-phone.ts'
import { unknownId } from '../refusal.ts'
import type { CreateCollection } from './collection.ts'

const MANAGEMENT = 'management:'

/** The plugins of this computer: their pages and settings, what they may do, and what the shop has besides. */
export const createPlugins: CreateCollection = (desktop) => {
  const { plugins, pluginSettings } = desktop
  const manage = createPluginManagement(desktop)
  const done = (result: unknown = null) => ({ effects: [], result })
  return {
    id: 'plugins',
    list: () => plugins.installed().map((plugin, place) => listed(desktop, plugin, place)),
    get: (ref) => described(desktop, ref),
    async invoke(request) {
      const { actionId, resourceRef, input = {} } = request
      // The prefix is cut off, so 'management:x' arrives as 'x'. This stands before the id is
      // read, so these actions may come without a resource.
      if (actionId.startsWith(MANAGEMENT)) return done(manage(actionId.slice(MANAGEMENT.length), input))
      const instanceKey = text(resourceRef?.id, 'id')
      switch (actionId) {
        case 'enable':
        case 'disable':
          // Enabling also clears `isFused`; disabling leaves that field out of the change.
          plugins.change(instanceKey, {
            enabled: actionId === 'enable',
            ...(actionId === 'enable' && { isFused: false }),
          })
          return done()
        case 'readme:get':
          return done(readmeOf(desktop, instanceKey))
        case 'settings:open':
          return done(pluginSettings.open(instanceKey, input.expectedInstalledApproval))
        case 'preview:fetch':
          return done(await readPreview(desktop, instanceKey, input))
        case 'media:fetch':
          return done(await readMedia(desktop, instanceKey, input))
      }
      const answer = await answerPluginPage(desktop, request)
      if (!answer) throw unknownId('action')
      return answer
    },
  }
}

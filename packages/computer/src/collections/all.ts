import { createCompanionImport } from '../companions/import/companion-import.ts'
import { createBeds } from './beds.ts'
import { createBotGroups } from './bot-groups.ts'
import type { CreateCollection } from './collection.ts'
import { createMailMessages } from './mail-messages.ts'
import { createPluginResults } from './plugin-results.ts'
import { createPlugins } from './plugins.ts'
import { createSessionImport } from './session-import.ts'
import { createTeammates } from './teammates.ts'
import { createWatering } from './watering.ts'

/** All that phones may look into. A new feature adds its collection here. */
export const COLLECTIONS: readonly CreateCollection[] = [
  createTeammates,
  createBotGroups,
  createPlugins,
  createPluginResults,
  createMailMessages,
  createWatering,
  createBeds,
  createSessionImport,
  createCompanionImport,
]

import type { ImportableSession } from '../collections/session-import.ts'
import { answer, user } from './rows.ts'

/** What other agents left behind on this computer. */
export const IMPORTABLE_SESSIONS: ImportableSession[] = [
  {
    ...{ key: 'claude:seed-swap', source: 'claude', title: 'Prepare the seed swap', groupName: 'seed-catalogue' },
    rows: [
      user('Which seeds can we give away?'),
      answer('Beans, marigold and dill: there are more than two bags of each.'),
    ],
  },
  {
    ...{ key: 'codex:frost', source: 'codex', title: 'Warn before the first frost', groupName: 'garden-diary' },
    rows: [user('Tell me a day before it freezes.'), answer('The diary now looks at the forecast every evening.')],
  },
  {
    ...{ key: 'pi:fence', source: 'pi', title: 'Measure the old fence', groupName: 'old-garden', missingDir: true },
    rows: [user('How long is the fence?'), answer('Twelve metres and a half.')],
  },
  {
    ...{ key: 'opencode:sketch', source: 'opencode', title: 'Sketch of a greenhouse', groupName: null },
    unsupported: true,
    rows: [],
  },
]

import type { CardKind } from './card-block.ts'

/** The cards that messages of groups carry. */
export const CARD_KINDS = {
  capabilityNotice: { namespace: 'zephyn.capability-notice', schemaRevision: 1 },
  groupAssistant: { namespace: 'zephyn.group-assistant', schemaRevision: 1 },
  localHistory: { namespace: 'zephyn.local-history', schemaRevision: 1 },
  workRecord: { namespace: 'zephyn.work-record', schemaRevision: 1 },
  quote: { namespace: 'zephyn.quote', schemaRevision: 1 },
  task: { namespace: 'zephyn.task', schemaRevision: 1 },
  liveTask: { namespace: 'zephyn.task', schemaRevision: 2 },
  membership: { namespace: 'zephyn.membership', schemaRevision: 1 },
  plan: { namespace: 'zephyn.plan', schemaRevision: 1 },
} as const satisfies Record<string, CardKind>

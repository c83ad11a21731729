/*
 * Keeps a list of learning runs in the store and shows the finished ones as skills. No work goes
 * on in between: a run is a record with an end time, and each call compares that time with the
 * clock. Starting a run appends to the list, and listing the skills reads the same list.
 */
import { HOST } from 'tamber-shared/channels'
import { Refusal } from '../refusal.ts'
import { fields, knownSession, oneOf } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/**
 * A run started at 5,000 ends at 15,000: at 14,999 it still blocks another start, and from 15,000
 * on it is listed as a skill.
 */
const LEARNING_MS = 10_000

interface LearnRun {
  runId: string
  subject: string
  endsAt: number
}

/** The computer makes a skill of what it is told, of one from its market, or of the task itself. One at a time. */
export const learningChannels: ChannelGroup = (desktop) => {
  const { store, options } = desktop
  const runs = () => store.value<LearnRun[]>('learn runs', [])
  const now = () => options.clock.now()
  return [
    serve(HOST.startLearn, ([request]) => {
      const { input, sourceKind, hubSlug, originSessionId } = fields(request)
      const { title } = knownSession(desktop, originSessionId)
      const kind = oneOf(sourceKind, 'sourceKind', ['hub', 'freetext', 'session'])
      if (runs().some(({ endsAt }) => endsAt > now())) throw new Refusal('LEARN_BUSY', 'Another skill is being learnt')
      // A session run is named after the title of the task it came from. That task has to be known
      // for the other two kinds as well.
      const subject = String(kind === 'hub' ? hubSlug : kind === 'freetext' ? input : title)
      const run = { runId: globalThis.crypto.randomUUID(), subject, endsAt: now() + LEARNING_MS }
      store.setValue('learn runs', [...runs(), run])
      return { runId: run.runId }
    }),
    serve(HOST.listAgentSkills, () => ({
      success: true,
      skills: [
        { kind: 'agent-skill', name: 'watering-plan', source: 'project', description: 'Plans a week of watering' },
        ...runs()
          .filter(({ endsAt }) => endsAt <= now())
          .map(({ subject }) => ({ kind: 'agent-skill', name: nameOf(subject), source: 'user', description: subject })),
      ],
    })),
  ]
}

/**
 * 'Water the Plants!' becomes 'water-the-plants'. A subject without any a to z or digit leaves
 * nothing over and is called 'learnt'.
 */
const nameOf = (subject: string) =>
  subject
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40) || 'learnt'

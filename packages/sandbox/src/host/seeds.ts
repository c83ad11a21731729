/*
 * Fills an empty store with a fixed set of past conversations so that there is something to show.
 * Each seed gives its messages and how long ago it ended; seedSessions works out all times
 * backwards from the given now and saves the session before its messages. Everything happens in
 * one transaction that ends by setting a flag, and a store with that flag is left as it is.
 */
import type { SessionRecord } from 'tamber-shared/records'
import type { HostStore, NewMessage } from './store.ts'

interface Seed {
  title: string
  /**
   * Age of the end of the conversation, not of its beginning.
   */
  minutesAgo: number
  project: string
  rows: NewMessage[]
  /**
   * Overrides that are spread last over the defaults, as with the archived status.
   */
  session?: Partial<SessionRecord>
}
const user = (content: string): NewMessage => ({ role: 'user', content })
const answer = (content: string): NewMessage => ({ role: 'assistant', content, agentMeta: { turnCompleted: true } })

/**
 * Makes 180 rounds, so 360 messages in one flat list. Round 1 has dry soil and waters in 1 day;
 * round 5 has moist soil and waters in 5 days.
 */
const longHistory = Array.from({ length: 180 }, (_, at) => [
  user(`Question ${at + 1}: what about bed number ${at + 1}?`),
  answer(
    `Bed ${at + 1} is fine.\n\n- Soil: ${at % 3 === 0 ? 'dry' : 'moist'}\n- Next watering: in ${(at % 5) + 1} days`,
  ),
]).flat()

/**
 * The order matters, since the place in this list gives the id: the first seed becomes task-1.
 */
const SEEDS: Seed[] = [
  {
    title: 'Explain the watering rules',
    minutesAgo: 12,
    project: 'garden-diary',
    rows: [
      user('How does the diary decide that a plant is thirsty?'),
      answer(
        'Each plant has a number of days that it can go without water. **`isThirsty`** compares the days since the last watering with it.\n\nPlants it does not know get three days.',
      ),
    ],
    session: { pinnedAt: '2026-01-05T09:00:00.000Z' },
  },
  {
    title: 'Add a reminder for the basil',
    minutesAgo: 95,
    project: 'garden-diary',
    rows: [
      user('Please remind me of the basil every morning.'),
      answer('Done: the basil is checked first, every morning at seven.'),
    ],
  },
  {
    title: 'Walk through all beds',
    minutesAgo: 60 * 26,
    project: 'garden-diary',
    rows: longHistory,
  },
  {
    title: 'Why did the nightly export stop?',
    minutesAgo: 60 * 50,
    project: 'seed-catalogue',
    rows: [
      user('The export did not run last night. Why?'),
      { role: 'error', content: { message: 'The model service is at capacity.' } },
    ],
  },
  {
    title: 'Translate the seed labels',
    minutesAgo: 60 * 24 * 9,
    project: 'seed-catalogue',
    rows: [user('Translate the labels into Latin.'), answer('All 48 labels carry their Latin names now.')],
    session: { status: 'archived' },
  },
]

/** What a computer that has been in use for a while holds; only on its first start. */
export function seedSessions(store: HostStore, workFolder: string, now: number): void {
  if (store.value('seeded', false)) return
  store.transaction(() => {
    SEEDS.forEach(({ title, minutesAgo, project, rows, session }, index) => {
      const id = `task-${index + 1}`
      const end = now - minutesAgo * 60_000
      // Rows lie 30 seconds apart and the last one sits 30 seconds before the end. Two rows that
      // ended 12 minutes ago start at 13 minutes and go on at 12 and a half.
      const start = end - rows.length * 30_000
      const at = (row: number) => new Date(start + row * 30_000).toISOString()
      // Gives the preview only when its content is text; the error row holds an object, so that
      // session gets an empty one.
      const last = rows.at(-1)
      store.saveSession({
        id,
        title,
        status: 'active',
        source: null,
        parentSessionId: null,
        workspaceKind: 'project',
        projectDir: project === 'garden-diary' ? workFolder : `${workFolder}-${project}`,
        workingDir: project === 'garden-diary' ? workFolder : `${workFolder}-${project}`,
        agentKind: 'cc',
        agentDeviceId: null,
        model: 'sonnet-5',
        providerId: 'anthropic',
        effort: 'medium',
        permissionMode: 'default',
        fastMode: false,
        pinnedAt: null,
        clearedAt: null,
        tags: [],
        createdAt: at(0),
        updatedAt: new Date(end).toISOString(),
        userSendAt: at(rows.length - 2),
        activeTurnStartedAt: end - 30_000,
        lastTurnEndedAt: end,
        preview: typeof last?.content === 'string' ? last.content.replace(/\s+/g, ' ').slice(0, 200) : '',
        _count: { messages: rows.length },
        ...session,
      })
      // Message ids count from 1 within their session, as in task-1-1 and task-1-2.
      for (const [number, row] of rows.entries())
        store.saveMessage(id, { ...row, id: `${id}-${number + 1}`, createdAt: at(number) })
    })
    // Written in the same transaction as the sessions, so a failed attempt leaves no flag and the
    // next start tries again.
    store.setValue('seeded', true)
  })
}

/*
 * Holds as plain data the conversations that a seeded computer shows: a main list for the first
 * computer of an account and a short spare list for a later one. Most are written by hand; four
 * environment variables add bulk for measurements, and they are read once, when the module loads.
 * Tasks, helpers and plugin cards refer to each other by plain strings that no type checks, so an
 * id has to be changed in all its places. Times are given as minutes before the moment of seeding,
 * which keeps the conversations recent.
 */
import type { OpenRecord, SessionRecord } from 'tamber-shared/records'
import type { PullRequest } from '../channels/pull-requests.ts'
import type { NewMessage } from '../data/store.ts'
import type { Teammate } from '../data/teammates.ts'
import type { ProjectName } from './projects.ts'
import { answer, thinking, tool, user } from './rows.ts'

/**
 * Only the title, project, age and rows are required. Each optional field switches on one more
 * step in seedComputer, and leaving it out skips that step.
 */
export interface SeedTask {
  title: string
  /** Null for a conversation without a project. */
  project: ProjectName | null
  /**
   * Tells when the conversation ended, not when it began. Five rows that ended 12 minutes ago
   * began 14.5 minutes ago, as each row takes thirty seconds.
   */
  minutesAgo: number
  /**
   * Oldest first, and without times, which are added on saving. The list may be empty, as for a
   * task whose only text is still waiting to be sent.
   */
  rows: NewMessage[]
  /**
   * Names of tags, not their ids. A name that the seeded tags lack is dropped without an error.
   */
  tags?: string[]
  /**
   * Overrides whatever is worked out from the other fields, such as the source or the status.
   */
  session?: Partial<SessionRecord>
  /** Ended while nobody was looking. */
  unseen?: 'completed' | 'error'
  /** Sent just before the computer was switched on: the agent begins it at once. */
  waitingInput?: string
  /** Began by the clock, not by a person. */
  schedule?: string
  /**
   * The session id, the repository and the time it was last seen are filled in on seeding, so a
   * task gives only what differs.
   */
  pullRequest?: Pick<PullRequest, 'prNumber' | 'status' | 'provider' | 'host'>
  /** What plugins show for the tool calls, by the id that their results name. */
  cards?: Record<string, OpenRecord[]>
  /** The conversation of a helper of the computer's, which no list of tasks shows. */
  teammate?: Omit<Teammate, 'sessionId' | 'follows'>
  /** Tried on the phone that lies beside the computer. */
  usesPhone?: true
  /** The id of the helper that keeps an eye on it. */
  followedBy?: string
}

/** Long enough to be read in many pages, with work between the words as in real ones; longer for measurements. */
const BEDS = Number(process.env.SANDBOX_BEDS) || 90
/**
 * The default of 90 beds makes 271 rows: 90 questions, 90 answers, 45 thoughts and 23 tool calls
 * of two rows each. A value of 0 or one that is no number falls back to 90 as well. The list is
 * built once and shared, so the walk through the beds and the long talk hold the same rows, with
 * the same tool ids.
 */
const longHistory = Array.from({ length: BEDS }, (_, at) => {
  const bed = at + 1
  // Beds 1, 4, 7 and so on are dry, and only their answers mention mulch.
  const isDry = at % 3 === 0
  // The remainders vary the mix. Bed 1 (at = 0) gets all the kinds: question, thought, tool call
  // and an answer with dry soil and watering in 1 day. Bed 2 (at = 1) has just a question and an
  // answer, with moist soil and watering in 2 days. The same mix returns after 60 beds.
  return [
    user(`What about bed ${bed}?`),
    ...(at % 2 === 0 ? [thinking(`Bed ${bed} was last seen ${(at % 5) + 1} days ago.`)] : []),
    ...(at % 4 === 0 ? tool('Grep', { pattern: `bed ${bed}`, path: '.' }, `data/plants.json:3:"bed": ${bed}`) : []),
    answer(
      `Bed ${bed} is fine.\n\n- Soil: ${isDry ? 'dry' : 'moist'}\n- Next watering: in ${(at % 5) + 1} days${isDry ? '\n\nA little mulch would help it.' : ''}`,
    ),
  ]
}).flat()

/** Everything that an answer can hold: text in several scripts, code, a table, a formula, a diagram, a small calculator. */
const springPlan = [
  '## The plan',
  'Sow **early** beds first, ~~not~~ *late* ones last. See `data/plants.json` and [the seed list](https://example.com/seeds).',
  '1. Loosen the soil\n2. Sow\n3. Water\n\n- [x] Seeds ordered\n- [ ] Fleece mended\n  - the small one first\n  - the large one needs new pegs, and somebody who holds the other end of it',
  '> Frost may come until the middle of May.',
  '| Bed | Plant | Weeks |\n| --- | --- | --- |\n| 1 | Radish | 4 |\n| 2 | Carrot | 12 |',
  '```ts\nexport function weeks(sown: Date, now: Date): number {\n  // A week is a week.\n  return Math.floor((now.getTime() - sown.getTime()) / 604_800_000)\n}\n```',
  '$$\n\\text{water} = \\frac{\\text{area} \\cdot 5}{\\text{rain} + 1}\n$$',
  '```mermaid\nflowchart LR\n  Soil --> Seed --> Water --> Harvest\n```',
  '春天先种萝卜，再种胡萝卜。',
  'ازرع الفجل أولاً ثم الجزر.',
  [
    '```zephyn-ui',
    ...[
      { kind: 'range', id: 'area', props: { label: 'Bed area (m²)', min: 1, max: 20, default: 6 } },
      {
        ...{ kind: 'stat', id: 'water' },
        props: { label: 'Water a week', value: { op: 'mul', args: [{ ref: 'area' }, 5] }, suffix: ' l' },
      },
      {
        ...{ kind: 'button', id: 'ask' },
        props: {
          label: 'Plan for this size',
          send: { op: 'concat', args: ['Plan for ', { ref: 'area' }, ' square metres'] },
        },
      },
    ].map((part, index) => JSON.stringify({ seq: index + 1, op: 'create', ...part })),
    '```',
  ].join('\n'),
].join('\n\n')

/** From long ago, for measurements on a phone that knows thousands. */
const pastTasks = Array.from({ length: Number(process.env.SANDBOX_PAST_TASKS) || 0 }, (_, at): SeedTask => {
  // Counts from 1, and a higher season lies further back: season 1 ended 20,060 minutes ago and
  // season 2 an hour before that.
  const season = at + 1
  const rows = [user(`What grew in season ${season}?`), answer('Radishes, mostly.')]
  // The base of 20,000 minutes, almost 14 days, puts these behind every task written by hand, the
  // oldest of which ended 9 days ago.
  return { title: `Season ${season}`, project: 'garden-diary', minutesAgo: 20_000 + season * 60, rows }
})

/** For measurements on a phone that knows many. */
const moreTeammates = Array.from({ length: Number(process.env.SANDBOX_TEAMMATES) || 0 }, (_, at): SeedTask => {
  const name = `Sprout ${at + 1}`
  // The same id goes into the session's companion and into the helper's own entry. They have to
  // agree, since it is what links the conversation to its helper.
  const id = `sprout-${at + 1}`
  // One minute lies between neighbours, so no two of these conversations end at the same time, and
  // Sprout 1 is the newest.
  return {
    ...{ title: name, project: null, minutesAgo: 30_000 + at, rows: [answer('I am new here.')] },
    session: { source: 'bot', companion: { id, name, role: 'conversation' } },
    teammate: { id, name, about: 'Grows', emoji: '🌱' },
  }
})

/** The same long history as a task has, told by a companion; for measurements. */
const longTalk: SeedTask[] = process.env.SANDBOX_BEDS
  ? [
      {
        ...{ title: 'Ivy', project: 'garden-diary', minutesAgo: 60 * 27, rows: longHistory },
        session: { source: 'bot', companion: { id: 'ivy', name: 'Ivy', role: 'conversation' } },
        teammate: { id: 'ivy', name: 'Ivy', about: 'Knows every bed', emoji: '🍃' },
      },
    ]
  : []

/** So many rows of tools, and as many with a card of a plugin's. */
const countedRows = Number(process.env.SANDBOX_CARDS) || 0
/**
 * Makes two conversations that differ only in their tool results and cards, so that the cost of
 * cards can be compared. Each bag gives four rows: a question, a call, its result and an answer. A
 * count of 50 therefore makes 200 rows in each task.
 */
const manyRows = (title: string, hasCards: boolean): SeedTask => {
  // Each name is the bag in the question, the argument of the tool and the id of the card. The
  // names have to differ, because they become keys of one record, where a repeated key would keep
  // only its last card.
  const names = Array.from({ length: countedRows }, (_, at) => `bag-${at + 1}`)
  // All cards share the block id text; they are told apart by the key they are stored under, not
  // by this id.
  const card = (name: string) => ({ id: 'text', primitive: 'markdown', fallbackMarkdown: `${name} is counted` })
  // With cards, the result for the first bag is a JSON text that names bag-1, and the record of
  // cards has an entry under that key. Without them the result is the plain text "bag-1: 48" and
  // the cards field is absent, which seeding reads as an empty record.
  return {
    ...{ title, project: null, minutesAgo: 40_000 },
    rows: names.flatMap((name) => [
      user(`How many are in ${name}?`),
      ...tool('mcp__seeds__count', { bag: name }, hasCards ? JSON.stringify({ zqt_card_id: name }) : `${name}: 48`),
      answer('Forty-eight.'),
    ]),
    ...(hasCards && { cards: Object.fromEntries(names.map((name) => [name, [card(name)]])) }),
  }
}

/**
 * The bulk for measurements comes first and is empty unless its variables are set. Several entries
 * lean on each other: the spring beds are followed by fern, the id in Fern's helper entry; the
 * sorted labels name moss, whose own conversation stands further down; and the card
 * greenhouse-names is both a key and the id in the tool's result. Rosa's conversation shares
 * Fern's companion id but has no helper entry, so Fern is not listed twice. Only one task may set
 * usesPhone, as seeding keeps a single id for it.
 */
export const MAIN_TASKS: readonly SeedTask[] = [
  ...pastTasks,
  ...moreTeammates,
  ...longTalk,
  ...(countedRows > 0 ? [manyRows('Count without cards', false), manyRows('Count with cards', true)] : []),
  {
    title: 'Check the diary before the holidays',
    project: 'garden-diary',
    minutesAgo: 1,
    rows: [],
    waitingInput: 'Please run the tests before I leave.',
  },
  {
    title: 'Explain the watering rules',
    project: 'garden-diary',
    minutesAgo: 12,
    tags: ['Garden'],
    rows: [
      user('How does the diary decide that a plant is thirsty?'),
      thinking('The rule should stand in src/thirst.js.'),
      ...tool('Read', { file_path: 'src/thirst.js' }, 'const PATIENCE = { fern: 2, basil: 1, cactus: 21 }'),
      answer(
        'Each plant has a number of days that it can go without water. **`isThirsty`** compares the days since the last watering with it.\n\nPlants it does not know get three days.',
      ),
    ],
    session: { pinnedAt: '2026-01-05T09:00:00.000Z' },
  },
  {
    title: 'Sort the labels by name',
    project: 'seed-catalogue',
    minutesAgo: 41,
    unseen: 'completed',
    session: { taskTeammate: { id: 'moss', name: 'Moss' } },
    pullRequest: {
      prNumber: 48,
      status: {
        status: 'open',
        checks: { total: 4, failed: 0, passed: 4, pending: 0, skipped: 0 },
        unresolvedCount: 1,
        mergeState: 'CLEAN',
      },
    },
    rows: [
      user('Can the labels come out sorted?'),
      ...tool(
        'Edit',
        {
          file_path: 'src/export.js',
          old_string: ".map((line) => line.split(',')[0])",
          new_string: ".map((line) => line.split(',')[0]).sort()",
        },
        'Changed src/export.js',
      ),
      ...tool('Bash', { command: 'node --test', description: 'Run the tests' }, '# tests 1\n# pass 1\n# fail 0'),
      answer('They are sorted by name now, and a test watches over it.'),
    ],
  },
  {
    title: 'Add a reminder for the basil',
    project: 'garden-diary',
    minutesAgo: 95,
    usesPhone: true,
    pullRequest: {
      ...{ provider: 'gitlab', host: 'code.garden.example', prNumber: 7 },
      status: { status: 'merged', checks: null, unresolvedCount: 0 },
    },
    rows: [
      user('Please remind me of the basil every morning.'),
      answer('Done: the basil is checked first, every morning at seven.'),
    ],
  },
  {
    title: '[Schedule] Morning round',
    project: 'garden-diary',
    minutesAgo: 60 * 7,
    schedule: 'Morning round',
    rows: [
      user('What is thirsty today?'),
      ...tool(
        'Bash',
        { command: 'node src/today.js', description: "Print today's round" },
        'Bed 1: fern\nBed 2: basil',
      ),
      answer('Two beds want water today:\n\n1. Bed 1, the fern\n2. Bed 2, the basil'),
    ],
  },
  { title: 'Walk through all beds', project: 'garden-diary', minutesAgo: 60 * 26, rows: longHistory },
  {
    title: 'Why did the nightly export stop?',
    project: 'seed-catalogue',
    minutesAgo: 60 * 50,
    tags: ['Urgent'],
    unseen: 'error',
    rows: [
      user('The export did not run last night. Why?'),
      thinking('The log of last night would tell.'),
      { role: 'error', content: { message: 'The model service is at capacity.' } },
    ],
  },
  {
    title: 'Names for the new greenhouse',
    project: null,
    minutesAgo: 60 * 75,
    cards: {
      'greenhouse-names': [
        { id: 'text', primitive: 'markdown', fallbackMarkdown: '12 names found, 3 of them not taken in the village' },
      ],
    },
    rows: [
      user('What could I call the greenhouse?'),
      ...tool('mcp__names__find', { for: 'greenhouse' }, JSON.stringify({ zqt_card_id: 'greenhouse-names' })),
      answer('Three that are easy to say over the fence:\n\n- The Lantern\n- Winter House\n- Little Tropics'),
    ],
  },
  {
    title: 'Plan the spring beds',
    project: null,
    minutesAgo: 60 * 80,
    rows: [user('Draw me a plan for the spring beds.'), answer(springPlan)],
    followedBy: 'fern',
  },
  {
    title: 'Translate the seed labels',
    project: 'seed-catalogue',
    minutesAgo: 60 * 24 * 9,
    rows: [user('Translate the labels into Latin.'), answer('All 48 labels carry their Latin names now.')],
    session: { status: 'archived' },
  },
  {
    title: 'Fern',
    project: null,
    minutesAgo: 60 * 4,
    rows: [
      user('Who needs water first?'),
      thinking('Whoever can wait the shortest time. The diary knows.'),
      ...tool('Read', { file_path: 'src/thirst.js' }, 'const PATIENCE = { fern: 2, basil: 1, cactus: 21 }'),
      { role: 'assistant', content: 'I am a little vain about this.', agentMeta: { botPrivateReply: true } },
      answer('The fern. It droops before anything else does.'),
    ],
    session: { source: 'bot', companion: { id: 'fern', name: 'Fern', role: 'conversation' } },
    teammate: { id: 'fern', name: 'Fern', about: 'Looks after the plants', emoji: '🌿' },
  },
  {
    title: 'Rosa of the garden club',
    project: null,
    minutesAgo: 60 * 30,
    rows: [user('Is there a spare fern?'), answer('There will be one in April.')],
    session: { source: 'bot', companion: { id: 'fern', name: 'Fern', role: 'lane', connection: 'garden-club' } },
  },
  {
    title: 'Moss',
    project: 'seed-catalogue',
    minutesAgo: 60 * 24 * 3,
    rows: [user('Which seeds are old?'), answer('Everything from before last spring.')],
    session: { source: 'bot', companion: { id: 'moss', name: 'Moss', role: 'conversation' } },
    teammate: { id: 'moss', name: 'Moss', about: 'Keeps the seeds in order', emoji: '🪴' },
  },
]

/** What the second computer of an account holds. */
export const SPARE_TASKS: readonly SeedTask[] = [
  {
    title: 'Which photos are not copied yet?',
    project: 'backup-scripts',
    minutesAgo: 60 * 5,
    rows: [
      user('Which photos are missing on the second disk?'),
      ...tool('Read', { file_path: 'src/missing.js' }, 'export const missing = (source, copy) => …'),
      answer('Fourteen, all from last Sunday. The disk was full; now it has room again.'),
    ],
  },
  {
    title: 'Copy at night instead of at noon',
    project: 'backup-scripts',
    minutesAgo: 60 * 30,
    rows: [user('Noon is a bad time for the copy.'), answer('It starts at three in the morning from now on.')],
  },
]

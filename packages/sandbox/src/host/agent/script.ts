/*
 * Picks and plays a scripted answer for an input. The text is tested against the scenes from top
 * to bottom, and the first match plays through the Turn it is given, which writes rows, streams
 * text, uses tools and asks the user. Nothing here catches errors, so a stop or a failed read ends
 * the scene where it stands. Scenes that run to their end finish with a closing say, which marks
 * the turn as completed.
 */
import type { Turn } from './turn.ts'

interface Scene {
  /** A word in the input that calls for it. */
  word: RegExp
  about: string
  play: (turn: Turn) => Promise<void>
}

const fence = (text: string, language = '') => `\`\`\`${language}\n${text}\n\`\`\``

/** What the agent does on request; whatever asks for nothing special gets the last one. */
export const SCENES: readonly Scene[] = [
  {
    word: /\bfail\b/i,
    about: '"fail": the turn ends with an error',
    async play(turn) {
      await turn.think('This will not end well.')
      // Thrown only after the thought was written, so that row stays although the turn fails.
      throw new Error('The model service closed the connection.')
    },
  },
  {
    word: /\bask\b|\bquestion\b/i,
    about: '"ask": the agent asks a question with choices',
    async play(turn) {
      const files = await turn.tools.list()
      const options = files.slice(0, 4).map((label) => ({ label }))
      const decision = await turn.ask({
        kind: 'ask_user_question',
        isBlocking: true,
        questions: [{ id: 'file', header: 'File', question: 'Which of these shall I look at?', options }],
      })
      // The answers are keyed by the id of the question, here "file". A decision without answers
      // is no error: the agent then chooses for itself.
      const answer = String((decision.answers as Record<string, unknown> | undefined)?.file ?? '')
      await turn.say(answer ? `You chose **${answer}**. I will start there.` : 'Fine, I will choose myself.', true)
    },
  },
  {
    word: /\bplan\b/i,
    about: '"plan": the agent shows a plan for review',
    async play(turn) {
      const files = await turn.tools.list()
      const plan = [
        '# Tidy the project',
        '',
        ...files.slice(0, 5).map((file, at) => `${at + 1}. Read \`${file}\``),
      ].join('\n')
      const decision = await turn.ask({ kind: 'plan_review', plan, planFilePath: null })
      // Only "approve" counts as consent; any other decision is taken as a wish for changes, with
      // its feedback if there is some.
      if (decision.decision === 'approve') await turn.say('Thank you. I will follow the plan step by step.', true)
      else await turn.say(`I will change the plan: ${String(decision.feedback ?? '')}`, true)
    },
  },
  {
    word: /\bslow\b|\blong\b/i,
    about: '"long": an answer of several minutes',
    async play(turn) {
      const source = await turn.tools.read('README.md')
      const lines = source.split('\n').filter(Boolean)
      for (let round = 1; round <= 20; round++) {
        // The length of the README sets the time: at pace 1, a round of 1200 characters goes out
        // in 100 pieces of 35 ms, or 3.5 seconds. Only round 20 closes the turn.
        await turn.say(
          `Round ${round}.\n\n${lines.map((line) => `> ${line.replace(/^#+ /, '')}`).join('\n')}`,
          round === 20,
        )
      }
    },
  },
  {
    word: /\btests?\b|\brun\b|\bcommand\b/i,
    about: '"test": the agent asks to run the tests of the project, and runs them',
    async play(turn) {
      await turn.think('The tests will tell whether the project is sound.')
      const { output, failed } = await turn.command('node --test', 'Run the tests')
      // Keeps the totals of the test report, such as "# pass 12" or "ℹ pass 12". Where there are
      // none, as after a refused command, the end of the raw output is shown instead.
      const summary = output
        .split('\n')
        .filter((line) => /^(# |ℹ )(tests|pass|fail) /.test(line))
        .join('\n')
      await turn.say(
        `${failed ? 'The tests did not run through.' : 'All tests pass.'}\n\n${fence(summary || output.slice(-400))}`,
        true,
      )
    },
  },
  {
    word: /(?:)/,
    about: 'anything else: the agent looks at the project and describes it',
    async play(turn) {
      await turn.think('First I look at what is there.')
      const listing = await turn.use('LS', { path: '.' }, async () => ({
        output: (await turn.tools.list()).join('\n'),
        failed: false,
      }))
      const names = listing.output.split('\n')
      const readme = names.find((name) => /^readme/i.test(name))
      const text = readme
        ? await turn.use('Read', { file_path: readme }, async () => ({
            output: await turn.tools.read(readme),
            failed: false,
          }))
        : null
      // The first line of prose: "# Meter", a blank line and "Counts water." give "Counts water."
      const first = text?.output.split('\n').find((line) => line.trim() && !line.startsWith('#'))
      const files = names.map((name) => `- \`${name}\``).join('\n')
      await turn.say(
        `The project holds ${names.length} entries:\n\n${files}\n\n${first ?? 'It has no description yet.'}`,
        true,
      )
    },
  },
]

export function sceneFor(text: string): Scene {
  // The last pattern is empty and matches every text, so a scene is always found and the cast
  // holds. Where several match, the order decides: "ask about the plan" plays the question, not
  // the plan.
  return SCENES.find((scene) => scene.word.test(text)) as Scene
}

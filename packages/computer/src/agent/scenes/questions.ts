/*
 * Puts questions and a plan before the user, with choices and steps taken from the folder's
 * listing. The blocking scenes await `turn.ask`, which yields the decision, and then close with a
 * last message. The question that is left behind goes straight to the desktop's interactions
 * instead, so the turn ends first and the answer later comes back as a fresh input.
 */
import { answerForPeople } from 'tamber-shared/interactions'
import { isRecord } from 'tamber-shared/is-record'
import type { Scene } from '../scene.ts'
import type { Turn } from '../turn.ts'

/**
 * Takes the first four plain files of the listing as choices; folders are known by the trailing
 * slash that `Turn.list` adds. A listing of `src/`, `a.md` and `b.ts` gives the choices `a.md` and
 * `b.ts`, and an empty folder gives none.
 */
async function fileQuestion(turn: Turn) {
  const { output } = await turn.list()
  const options = output
    .split('\n')
    .filter((name) => name && !name.endsWith('/'))
    .slice(0, 4)
    .map((label) => ({ label, description: `Read ${label} first` }))
  return { id: 'file', header: 'File', question: 'Which of these shall I look at?', options, multiSelect: false }
}

export const askNow: Scene = {
  words: /\bask\b|\bquestion\b/i,
  about: '"ask"             it asks a question with choices and waits',
  async play(turn) {
    const question = await fileQuestion(turn)
    const { answers } = await turn.ask({ kind: 'ask_user_question', isBlocking: true, questions: [question] })
    // An answer may be keyed by the question's id or by its full wording; the id wins. Without a
    // record of answers this is null, which is told as `nothing` below.
    const answer = isRecord(answers) ? (answers.file ?? answers[question.question]) : null
    // Only a path that was offered is read. Free text matches no label, so it is repeated to the
    // user and the scene ends there.
    const path = question.options.find(({ label }) => label === answer)?.label
    if (!path) return void (await turn.say(`You said: ${answer || 'nothing'}. I will remember it.`, { isLast: true }))
    const { output } = await turn.read(path)
    // Trimming the end first keeps a closing line break from counting as a line of its own: two
    // lines with a final break give 2, not 3.
    const lines = output.trimEnd().split('\n')
    await turn.say(`\`${path}\` has ${lines.length} lines and begins like this:\n\n> ${lines[0]}`, { isLast: true })
  },
}

export const askMore: Scene = {
  words: /\bquestions\b/i,
  about: '"questions"       it asks several questions of different kinds at once',
  async play(turn) {
    const file = await fileQuestion(turn)
    // The first entry reuses the file question's choices; its own id and wording come after the
    // spread and so replace the old ones.
    const questions = [
      { ...file, id: 'files', header: 'Files', question: 'Which files matter to you?', multiSelect: true },
      {
        id: 'name',
        question: 'What shall the new plant be called?',
        answerConstraints: { required: true, minLength: 3 },
      },
      { id: 'note', question: 'Anything else?', answerConstraints: { required: false } },
    ]
    const { answers } = await turn.ask({ kind: 'ask_user_question', isBlocking: true, questions })
    const given = isRecord(answers) ? answers : {}
    // Answers are looked up by id alone here. `String` joins an array with commas, and a missing
    // answer becomes an empty string before it is made readable.
    const lines = questions.map(
      ({ id, question }) => `- ${question} ${answerForPeople(String(given[id] ?? '')) || '–'}`,
    )
    await turn.say(`Noted:\n\n${lines.join('\n')}`, { isLast: true })
  },
}

export const askLater: Scene = {
  words: /\bask me later\b|\basync\b/i,
  about: '"ask me later"    it asks without waiting, and comes back to the answer',
  async play(turn) {
    const question = await fileQuestion(turn)
    leaveQuestion(turn, question)
    await turn.say('I have left you a question and go on without the answer for now.', { isLast: true })
  },
}

/** The row keeps what became of the question, for phones that missed it. The answer comes back as an input. */
function leaveQuestion(turn: Turn, question: Awaited<ReturnType<typeof fileQuestion>>): void {
  const { interactions, inputs, sessions, agents } = turn.desktop
  const { sessionId } = turn
  const clientId = globalThis.crypto.randomUUID()
  // The callback reads `row`, which is declared further down. That works because the question is
  // settled later, not during the call to `ask` itself.
  const request = interactions.ask(
    sessionId,
    { kind: 'ask_user_question', delivery: 'async', isBlocking: false, questions: [question] },
    (decision) => {
      const answers = isRecord(decision?.answers) ? decision.answers : {}
      // The row goes out again with the same client id, request id and questions; `status` changes
      // and `answers` is added.
      sessions.writeAlone(sessionId, { ...row, content: { ...row.content, status: 'answered', answers } })
      const answer = String(answers.file ?? answers[question.question] ?? '')
      // Quoting the question lets the new input make sense by itself, long after the turn has
      // ended. It is added before `advance`, so that it is already there when the agent is moved
      // on.
      inputs.add(sessionId, { clientId: globalThis.crypto.randomUUID(), text: `> ${question.question}\n\n${answer}` })
      agents.advance(sessionId)
    },
    clientId,
  )
  const content = { status: 'pending', requestId: request.requestId, questions: [question] }
  const row = { role: 'ask_user', clientId, content }
  turn.write(row)
}

export const proposePlan: Scene = {
  words: /\bplan\b/i,
  about: '"plan"            it proposes a plan for review, and changes it until it is approved',
  async play(turn) {
    const { output } = await turn.list()
    const steps = output.split('\n').filter(Boolean).slice(0, 5)
    let remarks: string[] = []
    // Each round shows the whole plan again with the remarks so far. The ways out are approval or
    // an error, such as the one `ask` throws when the user stops the turn.
    for (;;) {
      const plan = [
        '# Tidy the project',
        'Everything stays runnable after each step.',
        '## Steps',
        ...steps.map((name, at) => `${at + 1}. Go through \`${name}\``),
        ...(remarks.length > 0 ? ['## Your remarks', ...remarks.map((remark) => `- ${remark}`)] : []),
      ].join('\n')
      const decision = await turn.ask({ kind: 'plan_review', plan, planFilePath: null })
      const isApproved = decision.decision === 'approve'
      const feedback = String(decision.feedback ?? '')
      // A plan that comes back with the decision takes precedence over the one shown. Spreading
      // `false` adds nothing, so an approved row has no `feedback`.
      const content = { status: isApproved ? 'approved' : 'revised', plan: decision.plan ?? plan }
      turn.write({ role: 'plan_review', content: { ...content, ...(!isApproved && { feedback }) } })
      if (isApproved) break
      remarks = [...remarks, feedback]
    }
    const [first] = steps
    // The trailing slash decides between listing a folder and reading a file. An empty listing has
    // no first step, so nothing is opened.
    if (first) await (first.endsWith('/') ? turn.list(first) : turn.read(first))
    await turn.say(`Thank you. I began with \`${first ?? 'nothing'}\`: it is in order.`, { isLast: true })
  },
}

/*
 * Brings a turn into the conditions that phones have to show, from errors and endless thought to
 * retries, ticked lists and long answers. The scenes end in different ways: with a last message,
 * by throwing, or by waiting until the turn is ended from outside. They share no state with each
 * other; what they change lies in the turn they are given.
 */
import type { Scene } from '../scene.ts'

export const fail: Scene = {
  words: /\bfail\b/i,
  about: '"fail"            the turn ends with an error',
  async play(turn) {
    await turn.think('This will not end well.')
    // Nothing in the scene catches this, so the error leaves `play` and reaches its caller.
    throw new Error('The model service closed the connection.')
  },
}

export const breakOff: Scene = {
  words: /\bbreak off\b/i,
  about: '"break off"       the connection to the model breaks; a Codex task can then go on in a new one',
  async play(turn) {
    await turn.think('There is still much to do.')
    throw new Error('stream disconnected before completion: stream closed before response.completed')
  },
}

export const ponder: Scene = {
  words: /\bponder\b/i,
  about: '"ponder"          it thinks until you stop it',
  async play(turn) {
    await turn.think('The first step should be to move.')
    // `wait` has no normal return: it throws once the turn is stopped or steered.
    await turn.wait()
  },
}

export const tellImpossibleTime: Scene = {
  words: /\bodd clock\b/i,
  about: '"odd clock"       a thought that ended in a time that no calendar has',
  async play(turn) {
    // A JavaScript `Date` ends at 8.64e15 ms, so 1.7e18 gives an invalid one. The row is written
    // directly because `think` would put in the clock's own time.
    const content = { text: 'What time is it?', durationMs: 1_000, isRedacted: false, finishedAt: 1.7e18 }
    turn.write({ role: 'thinking', content })
    await turn.say('My clock is out of order.', { isLast: true })
  },
}

export const workThroughOverload: Scene = {
  words: /\bretry\b|\boverload(ed)?\b/i,
  about: '"retry"           the model service is overloaded twice before it answers',
  async play(turn) {
    for (const attempt of [1, 2]) {
      turn.event({ type: 'retry', data: { kind: 'overload', attempt, maxAttempts: 5 } })
      await turn.pause(1_200)
    }
    // Null takes the place of the attempt before work begins; otherwise attempt 2 would remain the
    // last thing told about the retry.
    turn.event({ type: 'retry', data: null })
    const { output } = await turn.list()
    await turn.say(`The service was busy, now it works. I see ${output.split('\n').length} entries here.`, {
      isLast: true,
    })
  },
}

export const workInSteps: Scene = {
  words: /\btodos?\b|\bsteps\b/i,
  about: '"todo"            it keeps a list of steps and ticks them off',
  async play(turn) {
    const { output } = await turn.list()
    const names = output
      .split('\n')
      .filter((name) => name && !name.endsWith('/'))
      .slice(0, 3)
    const lengths: string[] = []
    // Runs one round more than there are names, so that the last list shows all steps completed.
    // With 3 names and `done` at 1, the first is completed, the second in progress and the third
    // pending; at 3, `names[3]` is undefined and nothing more is read.
    for (let done = 0; done <= names.length; done++) {
      const todos = names.map((name, at) => ({
        content: `Read ${name}`,
        activeForm: `Reading ${name}`,
        status: at < done ? 'completed' : at === done ? 'in_progress' : 'pending',
      }))
      await turn.use('TodoWrite', { todos }, async () => 'Todos have been modified successfully.')
      const name = names[done]
      if (name) lengths.push(`- \`${name}\`: ${(await turn.read(name)).output.length} characters`)
    }
    await turn.say(`All steps are done:\n\n${lengths.join('\n')}`, { isLast: true })
  },
}

export const talkLong: Scene = {
  words: /\bslow(ly)?\b|\blong answer\b/i,
  about: '"slow"            a long answer, file by file',
  async play(turn) {
    const paths = await turn.desktop.files.files(turn.folder, 20)
    for (const [at, path] of paths.entries()) {
      const { output } = await turn.read(path)
      const quote = output.trimEnd().split('\n').slice(0, 12).join('\n')
      const text = `**${at + 1} of ${paths.length}: \`${path}\`**\n\n\`\`\`\n${quote}\n\`\`\``
      // Each file becomes a message of its own, and only the last one closes the turn with its
      // usage and cost.
      await turn.say(text, { isLast: at === paths.length - 1 })
    }
  },
}

export const recite: Scene = {
  words: /\brecite\b/i,
  about: '"recite"          a long answer in one piece, without any work',
  async play(turn) {
    const verses = Array.from(
      { length: 60 },
      (_, at) => `${at + 1}. Water bed ${at + 1} in the morning, and never at noon.`,
    )
    // A single `say` makes a single row, so this is a long stream with no tool call in between.
    await turn.say(`## Sixty rules\n\n${verses.join('\n')}`, { isLast: true })
  },
}

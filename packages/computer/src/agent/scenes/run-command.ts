/*
 * Picks one of the fixed commands by the words of the request, runs it and tells the outcome. A
 * refusal by the user comes back from `turn.command` as a failed outcome, not as an exception, so
 * the scene still ends with a message.
 */
import type { Scene } from '../scene.ts'

/** The only commands that a message can bring about: its own words never reach the shell. */
const COMMANDS = [
  // The folder has no remote: it is risky to allow, and does nothing.
  { words: /\b(push|publish)\b/i, command: 'git push', about: 'Publish the commits' },
  { words: /\b(status|changes)\b/i, command: 'git status --short --branch', about: 'See what has changed' },
  { words: /\b(history|commits?|log)\b/i, command: 'git log --oneline -10', about: 'Read the latest commits' },
  { words: /\btests?\b|\brun\b/i, command: 'node --test', about: 'Run the tests' },
] as const

export const runCommand: Scene = {
  words: /\btests?\b|\brun\b|\bgit\b|\bcommits?\b|\bpublish\b/i,
  about: '"test", "git log"  it asks to run the tests or git, and runs them',
  async play(turn) {
    // The first match wins, so the order counts: `run git log` reads the log and runs no tests. A
    // bare `git` fits no entry and falls back to the first one.
    const { command, about } = COMMANDS.find(({ words }) => words.test(turn.request)) ?? COMMANDS[0]
    const isTest = command === 'node --test'
    await turn.think(
      isTest ? 'The tests will tell whether the project is sound.' : 'The repository itself knows that best.',
    )
    const { output, failed } = await turn.command(command, about)
    // Keeps the counting lines of Node's test runner, such as `# pass 3` or `ℹ pass 3`; without
    // them the raw output is shown.
    const summary = output.split('\n').filter((line) => /^(# |ℹ )(tests|pass|fail) /.test(line))
    const shown = (isTest && summary.length > 0 ? summary.join('\n') : output).slice(-1_500)
    const verdict = isTest
      ? failed
        ? 'The tests did not run through.'
        : 'All tests pass.'
      : failed
        ? `\`${command}\` failed.`
        : `\`${command}\` says:`
    await turn.say(`${verdict}\n\n\`\`\`\n${shown}\n\`\`\``, { isLast: true })
  },
}

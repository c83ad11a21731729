/*
 * Runs a fixed list of shell commands and tells how many of them failed.
 */
import type { Scene } from '../scene.ts'

/** As agents write them: with pipes, redirections and several lines. None of them changes a file. */
const COMMANDS = [
  'cd src && grep -rn "export" . | head -5',
  'cat package.json\nls test 2>/dev/null',
  'git status --short && git log --oneline -3',
  'git diff --stat 2>&1 | tail -1',
  'echo "Looked at on $(date +%F)"',
  'node --check src/missing-file.js',
]

export const lookAround: Scene = {
  words: /\bshell\b|\bterminal\b/i,
  about: '"shell"           it looks around with commands of all kinds',
  async play(turn) {
    await turn.think('The shell is the quickest way to see what is here.')
    const outcomes = []
    // Each command waits for the one before it, and a failed outcome is collected like the others
    // instead of ending the round.
    for (const command of COMMANDS) outcomes.push(await turn.look(command))
    const failed = outcomes.filter((outcome) => outcome.failed).length
    // One failure is written as a word, other counts as digits, so none reads "0 of them failed".
    await turn.say(`I ran ${COMMANDS.length} commands; ${failed === 1 ? 'one' : failed} of them failed.`, {
      isLast: true,
    })
  },
}

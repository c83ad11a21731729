/*
 * Plays a subagent that counts files: an `Agent` tool call is written, a `Glob` runs beneath it,
 * and the count comes back as the result of the outer call. One `toolUseId` ties the call, its
 * task events, the inner tool use and the result together.
 */
import { randomUUID } from 'node:crypto'
import type { AgentTaskUpdate } from 'tamber-shared/records'
import type { Scene } from '../scene.ts'

export const delegate: Scene = {
  words: /\bsub-?agent\b|\bdelegate\b/i,
  about: '"subagent"        it hands the reading to a subagent and reports what that found',
  async play(turn) {
    const description = 'Count the source files'
    const toolUseId = randomUUID()
    const input = { description, subagent_type: 'reader', prompt: 'How many files does this project have?' }
    turn.phase('processing')
    turn.write({ role: 'tool_use', toolUseId, content: { toolName: 'Agent', toolUseId, input } })
    // `update` is spread last, so its fields win over the common ones.
    const report = (update: AgentTaskUpdate) =>
      turn.event({
        type: 'agent_task',
        data: { provider: 'claude-code', taskId: toolUseId, parentToolUseId: toolUseId, description, ...update },
      })
    report({ status: 'running', title: description })
    const began = turn.desktop.options.clock.now()
    const { output } = await turn.use(
      'Glob',
      { pattern: '**/*' },
      async () => (await turn.desktop.files.files(turn.folder)).join('\n'),
      { parentUuid: toolUseId, model: 'haiku-5' },
    )
    // An empty folder gives an empty output, which splits into one empty string; without the
    // filter it would count as one file.
    const paths = output.split('\n').filter(Boolean)
    const summary = `The project has ${paths.length} files, ${paths.filter((path) => /test/.test(path)).length} of them tests.`
    const durationMs = turn.desktop.options.clock.now() - began
    report({ status: 'completed', summary, usage: { totalTokens: 900, toolUses: 1, durationMs } })
    turn.write({ role: 'tool_result', toolUseId, content: summary })
    await turn.say(`My subagent has counted. ${summary}`, { isLast: true })
  },
}

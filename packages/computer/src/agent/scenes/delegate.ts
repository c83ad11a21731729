/*
 * Shows agents at work inside other agents. Both scenes write the tool_use and tool_result
 * messages of the "Agent" calls themselves, because other steps have to lie between the two. A
 * step belongs to an agent when its parentUuid is the toolUseId of that agent's call. One scene
 * has a single subagent that reports its progress, the other nests five.
 */
import type { AgentTaskUpdate } from 'tamber-shared/records'
import type { Scene } from '../scene.ts'

export const delegate: Scene = {
  words: /\bsub-?agent\b|\bdelegate\b/i,
  about: '"subagent"        it hands the reading to a subagent and reports what that found',
  async play(turn) {
    const description = 'Count the source files'
    const toolUseId = globalThis.crypto.randomUUID()
    const input = { description, subagent_type: 'reader', prompt: 'How many files does this project have?' }
    turn.phase('processing')
    turn.write({ role: 'tool_use', toolUseId, content: { toolName: 'Agent', toolUseId, input } })
    // All updates carry the id of the call as their task id, so "running" and "completed" speak of
    // the same task.
    const report = (update: AgentTaskUpdate) =>
      turn.event({
        type: 'agent_task',
        data: { provider: 'claude-code', taskId: toolUseId, parentToolUseId: toolUseId, description, ...update },
      })
    report({ status: 'running', title: description })
    const began = turn.desktop.options.clock.now()
    // The parent id places this search inside the subagent; without it the step would look like
    // one of the main agent.
    const { output } = await turn.use(
      'Glob',
      { pattern: '**/*' },
      async () => (await turn.desktop.files.files(turn.folder)).join('\n'),
      { parentUuid: toolUseId, model: 'haiku-5' },
    )
    // Splitting an empty output gives one empty string, which would count as a file without the
    // filter.
    const paths = output.split('\n').filter(Boolean)
    const summary = `The project has ${paths.length} files, ${paths.filter((path) => /test/.test(path)).length} of them tests.`
    const durationMs = turn.desktop.options.clock.now() - began
    report({ status: 'completed', summary, usage: { totalTokens: 900, toolUses: 1, durationMs } })
    // Closes the call written above, so it needs the same toolUseId and has to follow the nested
    // search.
    turn.write({ role: 'tool_result', toolUseId, content: summary })
    await turn.say(`My subagent has counted. ${summary}`, { isLast: true })
  },
}

export const delegateOnwards: Scene = {
  words: /\bchain of agents\b/i,
  about: '"chain of agents" each hands the work to another, five deep',
  async play(turn) {
    const names = ['planner', 'reader', 'searcher', 'counter', 'checker']
    const calls = names.map((subagent_type) => ({ subagent_type, toolUseId: globalThis.crypto.randomUUID() }))
    // The first call has no parent. The fourth, "counter", gets the id of the third, "searcher".
    const beside = (at: number) => (at > 0 ? { agentMeta: { parentUuid: calls[at - 1]?.toolUseId } } : {})
    for (const [at, { subagent_type, toolUseId }] of calls.entries()) {
      const input = { subagent_type, description: `Step ${at + 1} of the count`, prompt: 'How many files are there?' }
      turn.write({ role: 'tool_use', toolUseId, content: { toolName: 'Agent', toolUseId, input }, ...beside(at) })
      await turn.pause(200)
    }
    // The command belongs to the innermost agent, "checker", which is the last in the list.
    await turn.use('Bash', { command: 'ls -p' }, async () => 'README.md', { parentUuid: calls.at(-1)?.toolUseId })
    // The results come from the inside out, "checker" first and "planner" last, so that no agent
    // answers before the one it has called.
    for (const [at, { toolUseId }] of [...calls.entries()].reverse())
      turn.write({ role: 'tool_result', toolUseId, content: 'There is one file.', ...beside(at) })
    await turn.say('All five agree: there is one file.\n\n$$\\sum_{n=1}^{5} \\frac{1}{5} = 1$$', { isLast: true })
  },
}

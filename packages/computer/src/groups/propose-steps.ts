import type { Desktop } from '../desktop.ts'
import type { GroupTurn, ProposedStep } from './group-turn.ts'

const MAX_STEPS = 4

/** A step for each of the first things that lie in the project, handed round among the bots. */
export async function proposeSteps(desktop: Desktop, { others, text }: GroupTurn): Promise<ProposedStep[]> {
  const entries = await desktop.files.list('.', desktop.files.root)
  const names = entries.map(({ name }) => name).slice(0, MAX_STEPS - 1)
  const tasks = [...names.map((name) => `Look through \`${name}\``), 'Tell the group what you found']
  const isRisky = /\brisky\b/i.test(text)
  return tasks.map((task, at) => ({
    botId: others[at % others.length]?.id ?? '',
    task: isRisky && at === 1 ? `${task} (risky)` : task,
  }))
}

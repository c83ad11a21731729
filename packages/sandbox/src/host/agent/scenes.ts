import type { Scene } from './scene.ts'
import { changeFile } from './scenes/change-file.ts'
import { delegate } from './scenes/delegate.ts'
import { explore } from './scenes/explore.ts'
import { askLater, askNow, proposePlan } from './scenes/questions.ts'
import { runCommand } from './scenes/run-command.ts'
import { fail, talkLong, workInSteps, workThroughOverload } from './scenes/states.ts'

/** What the agent does on request; the first that fits, or the last one. */
const SCENES: readonly Scene[] = [
  fail,
  workThroughOverload,
  askLater,
  askNow,
  proposePlan,
  delegate,
  workInSteps,
  talkLong,
  runCommand,
  changeFile,
  explore,
]

export const sceneFor = (text: string) => SCENES.find(({ words }) => words.test(text)) ?? explore

export const agentHelp = `What the agent on the computer does depends on a word in the message:
${SCENES.map(({ about }) => `  ${about}`).join('\n')}
SANDBOX_AGENT_PACE sets its speed: 1 is that of a person, 0 as fast as it goes.`

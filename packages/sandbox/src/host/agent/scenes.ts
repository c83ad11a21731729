/*
 * Picks a scene by testing the message against the `words` of each scene in list order, and builds
 * the help text from the same list. Order settles messages that fit several scenes:
 * `connectPlugin` stands before `delegate`, so it wins where a text has both words.
 */
import type { Scene } from './scene.ts'
import { changeFile } from './scenes/change-file.ts'
import { connectPlugin } from './scenes/connections.ts'
import { delegate } from './scenes/delegate.ts'
import { drawChart } from './scenes/draw-chart.ts'
import { explore } from './scenes/explore.ts'
import { lookAround } from './scenes/look-around.ts'
import { openPage } from './scenes/open-page.ts'
import { askLater, askMore, askNow, proposePlan } from './scenes/questions.ts'
import { reportProblem } from './scenes/reports.ts'
import { runCommand } from './scenes/run-command.ts'
import { fail, talkLong, workInSteps, workThroughOverload } from './scenes/states.ts'

/** What the agent does on request; the first that fits, or the last one. */
const SCENES: readonly Scene[] = [
  fail,
  workThroughOverload,
  askLater,
  askMore,
  askNow,
  proposePlan,
  reportProblem,
  connectPlugin,
  openPage,
  delegate,
  drawChart,
  lookAround,
  workInSteps,
  talkLong,
  runCommand,
  changeFile,
  explore,
]

/**
 * `words` must not carry the g or y flag: `test` would then remember a position, and the same text
 * could fit once and fail the next time.
 */
export const sceneFor = (text: string) => SCENES.find(({ words }) => words.test(text)) ?? explore

export const agentHelp = `What the agent on the computer does depends on a word in the message:
${SCENES.map(({ about }) => `  ${about}`).join('\n')}
SANDBOX_AGENT_PACE sets its speed: 1 is that of a person, 0 as fast as it goes.`

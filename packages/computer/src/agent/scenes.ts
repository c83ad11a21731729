/*
 * Chooses how the agent spends a turn by matching the request against an ordered list of scenes.
 * The first whose words fit is taken, or else `explore`; then sent files or a companion's role may
 * change the choice. The same list feeds the agent's reply about its abilities and the help text,
 * so a scene entered there is found and described at once.
 */
import type { Scene } from './scene.ts'
import { changeFile } from './scenes/change-file.ts'
import { COMPANION_SCENES, companionScene } from './scenes/companions.ts'
import { connectMeter, connectPlugin } from './scenes/connections.ts'
import { delegate, delegateOnwards } from './scenes/delegate.ts'
import { draftMail, linkMail, rewriteMail } from './scenes/draft-mail.ts'
import { drawChart } from './scenes/draw-chart.ts'
import { explore } from './scenes/explore.ts'
import { fillInLogin, scanCode, showDeviceCode } from './scenes/input-handoffs.ts'
import { lookAround } from './scenes/look-around.ts'
import { lookAtSentFiles } from './scenes/look-at-sent-files.ts'
import { openPage } from './scenes/open-page.ts'
import { paintPicture } from './scenes/paint-picture.ts'
import { askLater, askMore, askNow, proposePlan } from './scenes/questions.ts'
import { reportProblem } from './scenes/reports.ts'
import { resumeByItself } from './scenes/resume-by-itself.ts'
import { runCommand } from './scenes/run-command.ts'
import { showSmallApp } from './scenes/show-small-app.ts'
import { showValve } from './scenes/show-valve.ts'
import { startSprinkler } from './scenes/start-sprinkler.ts'
import {
  breakOff,
  fail,
  ponder,
  recite,
  talkLong,
  tellImpossibleTime,
  workInSteps,
  workThroughOverload,
} from './scenes/states.ts'
import { tellModel } from './scenes/tell-model.ts'
import type { Turn } from './turn.ts'

/** For somebody who has no manual at hand. */
const tellAbilities: Scene = {
  words: /\bwhat can you do\b|^\W*help\W*$/i,
  about: '"what can you do" it lists all of this',
  async play(turn) {
    const lines = SCENES.map(({ about }) => {
      // Splits a help line into trigger words and effect: quoted words, or else all up to a double
      // space. The line of this very scene gives "what can you do" and: it lists all of this. A
      // line that fits neither form is shown whole, with nothing after the colon.
      const [, words, what = ''] = /^("[^"]+"(?:, "[^"]+")*|.+?(?= {2})) +(.+)$/s.exec(about) ?? [about, about]
      return `- **${words}**: ${what.replace(/\s+/g, ' ')}`
    })
    await turn.say(`Write to me, with one of these words in it:\n\n${lines.join('\n')}`, { isLast: true })
  },
}

/** What the agent does on request; the first that fits, or the last one. */
const SCENES: readonly Scene[] = [
  tellAbilities,
  draftMail,
  rewriteMail,
  linkMail,
  showSmallApp,
  showValve,
  startSprinkler,
  fillInLogin,
  scanCode,
  showDeviceCode,
  connectMeter,
  connectPlugin,
  fail,
  breakOff,
  resumeByItself,
  ponder,
  tellImpossibleTime,
  tellModel,
  workThroughOverload,
  askLater,
  askMore,
  askNow,
  proposePlan,
  reportProblem,
  openPage,
  delegateOnwards,
  delegate,
  drawChart,
  paintPicture,
  lookAround,
  workInSteps,
  talkLong,
  recite,
  runCommand,
  changeFile,
  explore,
]

export function sceneFor(turn: Pick<Turn, 'request' | 'sentFiles' | 'companion'>): Scene {
  const { request, sentFiles, companion } = turn
  const scene = SCENES.find(({ words }) => words.test(request)) ?? explore
  // Whether `explore` was matched or is the fallback, sent files win over it, and over a
  // companion's scene too. A request that fits another scene is not diverted by its files.
  if (scene === explore && sentFiles.length > 0) return lookAtSentFiles
  // A companion's own scene comes before the one found above, which remains when the lookup gives
  // null or undefined.
  return (companion && companionScene(companion.role, request, scene === explore)) ?? scene
}

/**
 * Built once on loading, so it must stand below SCENES. The scenes for sent files and companions
 * are not in that list and are added here.
 */
export const agentHelp = `What the agent on the computer does depends on a word in the message:
${[...SCENES, lookAtSentFiles, ...COMPANION_SCENES].map(({ about }) => `  ${about}`).join('\n')}
SANDBOX_AGENT_PACE sets its speed: 1 is that of a person, 0 as fast as it goes.`

/*
 * Lets the user fill in, from elsewhere, what a page on the computer asks for. Each scene
 * describes its first step and passes a `take` function to handOver, which asks the interaction,
 * offers the step and checks the answers against it. While `take` returns false the interaction
 * stays open, perhaps revised to another step; true leads to a short finishing phase, after which
 * it is settled. The current request is shared: revise replaces it, so that later offers and
 * answers are measured by the newest step.
 */
import {
  type InputHandoffSubmission,
  inputHandoffPresentation,
  parseInputHandoffValueReply,
  validateInputHandoffSubmissionForStep,
} from 'tamber-shared/plugin-channel/input-handoff'
import { INPUT_HANDOFF_ACTION_ID, INPUT_HANDOFF_WISP_ID } from 'tamber-shared/plugins'
import type { InteractionRequest } from 'tamber-shared/records'
import type { Decision } from '../../data/interactions.ts'
import type { Scene } from '../scene.ts'
import type { Turn } from '../turn.ts'

const FINISH_MS = 1_000
type StepOfPage = Parameters<typeof inputHandoffPresentation>[0]
const field = (id: string, label: string, contentType: string) => ({ id, kind: 'text', label, contentType })
const SHOP = { app: 'Browser', window: 'Seed shop', origin: 'https://seeds.example' }
const LOGIN = [field('user', 'User name', 'username'), field('password', 'Password', 'password')]

export const fillInLogin: Scene = {
  words: /\blog-?in form\b/i,
  about: '"login form"      a page on the computer wants a name and a password; "late": it has moved on when they come',
  async play(turn) {
    // Changed by the first answer, so a late page refuses only once and the next answer goes
    // through.
    let isLate = /\blate\b/i.test(turn.request)
    const steps = [
      { stepNumber: 1, controls: LOGIN },
      { stepNumber: 2, controls: [field('code', 'Code from your e-mail', 'one-time-code')] },
    ]
    const { action } = await handOver(turn, { purpose: 'Sign in to the seed shop', ...steps[0] }, (_, revise) => {
      if (isLate) {
        isLate = false
        // The revision has to come before the throw, which ends this answer. The steps are not
        // shifted, so the same fields are asked for again.
        revise({ note: 'The page was loaded again.' })
        throw new Error('The page has moved on')
      }
      // The steps work as a queue. After the login one is left, which is shown, and false keeps
      // the question open; after the code none is left, and true ends it.
      steps.shift()
      if (steps[0]) revise(steps[0])
      return steps.length === 0
    })
    await turn.say(action === 'cancel' ? 'I stay outside the shop.' : 'I am signed in to the seed shop.', {
      isLast: true,
    })
  },
}

export const showDeviceCode: Scene = {
  words: /\bdevice code\b/i,
  about: '"device code"     a code has to be typed on a page elsewhere',
  async play(turn) {
    const deviceCode = { code: 'FERN-2048', url: 'https://seeds.example/device', origin: 'https://seeds.example' }
    // There are no fields to fill in, so whatever passes the check of the step counts as done.
    const { action } = await handOver(
      turn,
      { purpose: 'Allow this computer to order seeds', controls: [], stepNumber: 1, deviceCode },
      () => true,
    )
    await turn.say(action === 'cancel' ? 'I order nothing.' : 'This computer may order seeds now.', { isLast: true })
  },
}

export const scanCode: Scene = {
  words: /\bcode picture\b/i,
  about: '"code picture"    a code on the computer’s screen has to be scanned, opened or tapped',
  async play(turn) {
    let place = ''
    const link = 'https://seeds.example/pair/fern'
    const step = { purpose: 'Pair the seed shop', controls: [], stepNumber: 1, picture: true, qr: 'scan', link }
    const { action } = await handOver(turn, step, ({ action: tap }) => {
      // Any other action leaves the step open. A tap at x 0.25 and y 0.5 is told as 25 % from the
      // left and 50 % from the top.
      if (tap.kind !== 'tap') return false
      place = `${Math.round(tap.x * 100)} % from the left and ${Math.round(tap.y * 100)} % from the top`
      return true
    })
    await turn.say(action === 'cancel' ? 'I leave the code.' : `The tap landed ${place}.`, { isLast: true })
  },
}

/** `take` gets what the user has filled in, and says whether that was all. */
async function handOver(
  turn: Turn,
  step: object,
  take: (submission: InputHandoffSubmission, revise: (changes: object) => void) => boolean,
): Promise<Decision> {
  const { interactions, pluginNeeds, options } = turn.desktop
  const { clock } = options
  let current: InteractionRequest | null = null
  const revise = (changes: object) => {
    // If the revision yields no request, the last known one stays, so that offer and accept still
    // have a step to work with.
    if (current) current = interactions.revise(current.requestId, { ...changes }) ?? current
  }
  // The step is spread last, so its fields win over these defaults.
  const asked = { kind: 'input_handoff', source: SHOP, phase: 'ready', remoteInput: true, ...step }
  try {
    return await turn.ask(asked, (request) => {
      current = request
      pluginNeeds.add(request.requestId, INPUT_HANDOFF_ACTION_ID, {
        ...{ wispId: INPUT_HANDOFF_WISP_ID, flag: 'inputHandoff' },
        async offer(state) {
          const presentation = inputHandoffPresentation(current as unknown as StepOfPage)
          // Drawn only for a step that has a picture and on a machine that can draw codes.
          // Otherwise the value is falsy, and its spread leaves the key out of the offer.
          const picture = presentation.picture && (await options.machine.drawCode?.(String(current?.link)))
          return { kind: 'input-entry', state, presentation, ...(picture && { picture }) }
        },
        accept(answer) {
          const { submission } = parseInputHandoffValueReply(answer)
          // Built anew for each answer, because the step may have changed since it was offered;
          // what fits an earlier step may not fit this one.
          const shown = inputHandoffPresentation(current as unknown as StepOfPage)
          if (!validateInputHandoffSubmissionForStep(shown, submission)) throw new Error('Not the answer to this step')
          // Whatever `take` has revised by now stays, and the next answer comes through the same
          // need.
          if (!take(submission, revise)) return
          // The page shows "finishing" for a second, and `until` names the same moment at which
          // the timer settles the interaction.
          revise({ phase: 'finishing', until: clock.now() + FINISH_MS })
          clock.setTimeout(
            () => interactions.settleHere(request.requestId, { kind: 'input_handoff', action: 'done' }),
            FINISH_MS,
          )
        },
      })
    })
  } finally {
    // The cast is needed because TypeScript misses assignments made in closures. The need is
    // dropped after a cancel or an error too, so no answer reaches a question that is over.
    const last = current as InteractionRequest | null
    if (last) pluginNeeds.drop(last.requestId)
  }
}

/*
 * Walks the user through setting up a plugin, with the steps given by each scene and the work done
 * in setUp. That asks a single interaction for all steps and registers one need per step, through
 * which the answers come in. Each answer ends in finish, which records the phase, revises the
 * interaction and writes it to the conversation; once all steps are satisfied it settles the
 * interaction, and the waiting scene goes on. The phases and the latest request are shared by
 * these closures. Timers and needs are cleared up however the question ends.
 */
import type { Timer } from 'tamber-shared/clock'
import { parsePluginDeviceOpened } from 'tamber-shared/plugin-channel/authorization'
import { parsePluginConnectionValue, parsePluginSecretValue } from 'tamber-shared/plugin-channel/entries'
import type { InteractionRequest } from 'tamber-shared/records'
import type { Decision } from '../../data/interactions.ts'
import type { PluginNeed } from '../../plugins/plugin-channel.ts'
import type { Scene } from '../scene.ts'
import type { Turn } from '../turn.ts'

const AT_THE_DESK_MS = 6_000

/**
 * A step carries at most one of service, secret and connection. actionOf tests service first while
 * needOf tests secret first, so a step with both would show a sign-in but wait for a secret.
 */
interface Step {
  id: string
  title: string
  description: string
  /** A sign-in at this service. */
  service?: string
  /** One field, for something that only the computer may read; false refuses what was typed. */
  secret?: { label: string; description?: string }
  connection?: { key: string }
}
interface Setup {
  wisp: { id: string; name: string }
  intro: string
  steps: Step[]
}

export const connectPlugin: Scene = {
  words: /\bconnect\b|\bplugin\b|^\[wisp:calendar\]/i,
  about: '"$calendar"       a plugin needs a sign-in and a place; both can be given from the phone',
  async play(turn) {
    const { action } = await setUp(turn, {
      wisp: { id: 'calendar', name: 'Calendar' },
      intro: 'Watering days can stand in your calendar.',
      steps: [
        {
          ...{ id: 'account', title: 'Sign in to the calendar', service: 'Calendar' },
          description: 'Opens the page of the calendar in your browser',
        },
        {
          ...{ id: 'city', title: 'Say where the garden is', description: 'Rain is looked up for this place' },
          secret: { label: 'City' },
        },
      ],
    })
    const outcome = action === 'cancel' ? 'I go on without the calendar.' : 'The calendar is connected.'
    await turn.say(outcome, { isLast: true })
  },
}

export const connectMeter: Scene = {
  words: /\bwater meter\b|^\[wisp:meter\]/i,
  about: '"$meter"          a plugin needs a host with its token, and a key; only keys that begin with "wm-" fit',
  async play(turn) {
    const { action } = await setUp(turn, {
      wisp: { id: 'meter', name: 'Water meter' },
      intro: 'The meter tells how much the garden drinks.',
      steps: [
        {
          ...{ id: 'meter', title: 'Connect the meter', description: 'The address stands on the back of the meter' },
          connection: { key: 'meter' },
        },
        {
          ...{ id: 'key', title: 'Enter the meter’s key', description: 'Without it the meter keeps its numbers' },
          secret: { label: 'Key', description: 'It begins with “wm-”' },
        },
      ],
    })
    const outcome = action === 'cancel' ? 'I leave the meter alone.' : 'The meter answers: 128 litres today.'
    await turn.say(outcome, { isLast: true })
  },
}

/**
 * This id links the button of a step to its need, so both have to be made here. The step "account"
 * gives "oauth_connect:account"; a connection uses its key instead of the step's id, as in
 * "manage_connection:connection:meter".
 */
const actionOf = ({ id, service, secret, connection }: Step) => {
  if (service) return { id: `oauth_connect:${id}`, kind: 'oauth_connect' }
  if (connection) return { id: `manage_connection:connection:${connection.key}`, kind: 'manage_connection' }
  const field = { label: secret?.label, description: secret?.description ?? '', maxLength: 200 }
  return { id: `inline_form:${id}`, kind: 'inline_form', form: { fields: [field] } }
}

/** Asks for one thing after the other, in any order; the conversation keeps how far that is. */
async function setUp(turn: Turn, { wisp, intro, steps }: Setup): Promise<Decision> {
  const { interactions, pluginNeeds, plugins, sessions, options } = turn.desktop
  const { clock, signInAt } = options
  // Made once per setup, so that each write in keep goes to the same row instead of adding another
  // message.
  const rowId = globalThis.crypto.randomUUID()
  const phases = new Map<string, { phase: string; errorCode?: string }>()
  let latest: InteractionRequest | null = null
  const shown = () =>
    steps.map((step) => {
      const { id, title, description } = step
      // A step without an entry in phases stays "pending", because spreading undefined adds
      // nothing. The entry has to come after the default to replace it.
      return { id, title, description, phase: 'pending', ...phases.get(id), action: actionOf(step) }
    })
  // Runs first when the request arrives; until then finish has no request to revise and returns at
  // once.
  const keep = (authorization: InteractionRequest) => {
    latest = authorization
    const agentMeta = { systemCardType: 'authorization', authorization }
    sessions.write(turn.sessionId, { id: rowId, role: 'assistant', content: wisp.name, agentMeta })
  }
  const finish = (step: Step, isRight = true) => {
    // A satisfied step stays so, whatever a late timer or second answer brings. A failed one may
    // be answered again, and its new entry then replaces the error code as well.
    if (!latest || phases.get(step.id)?.phase === 'satisfied') return
    phases.set(step.id, isRight ? { phase: 'satisfied' } : { phase: 'failed', errorCode: 'invalid_value' })
    const revised = interactions.revise(latest.requestId, { steps: shown() })
    if (!revised) return
    keep(revised)
    // The order does not matter: with "account" and "city", whichever is satisfied second settles
    // the interaction.
    const isDone = steps.every(({ id }) => phases.get(id)?.phase === 'satisfied')
    if (isDone) interactions.settleHere(revised.requestId, { kind: 'plugin_setup', action: 'done' })
  }
  /** Only the plugin itself knows what it can use. */
  const fits = ({ id }: Step, value: unknown) => plugins.call(wisp.id, 'accept', id, value)
  const needOf = (step: Step): PluginNeed => {
    const about = { wispName: wisp.name, title: step.title, description: step.description, intro }
    const { service, secret, connection } = step
    if (secret) {
      const field = { fieldLabel: secret.label, fieldDescription: secret.description ?? '', maxLength: 200 }
      return {
        ...{ wispId: wisp.id, flag: 'secretSubmission' },
        offer: (state) => ({ kind: 'secret-entry', state, presentation: { ...about, ...field } }),
        // A value that the plugin refuses does not throw: finish marks the step as failed with
        // "invalid_value". The same holds for a connection below.
        accept: async (answer) => finish(step, await fits(step, parsePluginSecretValue(answer).value)),
      }
    }
    if (connection) {
      const presentation = { ...about, connectionKey: connection.key }
      return {
        ...{ wispId: wisp.id, flag: 'connectionSubmission' },
        offer: (state) => ({ kind: 'connection-entry', state, presentation }),
        accept: async (answer) => finish(step, await fits(step, parsePluginConnectionValue(answer).value)),
      }
    }
    return {
      ...{ wispId: wisp.id, flag: 'deviceUserCode' },
      offer(state) {
        // The sign-in reports its end through this callback. Without signInAt there is no page,
        // and both address and code stay undefined.
        const page = signInAt?.(service ?? '', () => finish(step))
        return { kind: 'device', authorizeUrl: page?.url, userCode: page?.userCode, state }
      },
      accept(answer, state) {
        // The answer only tells that the page was opened, so it is compared with the state of this
        // offer and does not finish the step.
        if (parsePluginDeviceOpened(answer)?.state !== state) throw new Error('Not the answer to this sign-in')
      },
    }
  }
  const remote = { remoteOauth: signInAt !== undefined, remoteSecret: true, remoteConnection: true }
  const timers: Timer[] = []
  try {
    // The callback gets the request while the question is still open. It has to be kept before any
    // need is registered, since an answer needs it.
    return await turn.ask({ kind: 'plugin_setup', wisp, intro, steps: shown(), ...remote }, (request) => {
      keep(request)
      for (const step of steps) pluginNeeds.add(request.requestId, actionOf(step).id, needOf(step))
      // Where no page can be reached from the phone, somebody at the computer signs in.
      const [first] = signInAt ? [] : steps.filter(({ service }) => service)
      // Only the first sign-in gets a timer. In connectPlugin "account" is satisfied after 6,000
      // ms; connectMeter has no step with a service and so starts none.
      if (first) timers.push(clock.setTimeout(() => finish(first), AT_THE_DESK_MS))
    })
  } finally {
    // Also reached on a cancel or an error; a timer left running could still mark a step after the
    // question has ended.
    for (const timer of timers) clock.clearTimeout(timer)
    // TypeScript does not see the assignments made inside closures and takes the variable for null
    // here, hence the cast.
    const asked = latest as InteractionRequest | null
    if (asked) pluginNeeds.drop(asked.requestId)
    // A killed turn writes nothing more to the conversation. Otherwise the row gets its final
    // form, even after a cancel.
    if (asked && !turn.isKilled) keep(closed(asked))
  }
}

/** What nobody did any more was skipped. */
function closed(request: InteractionRequest): InteractionRequest {
  // If "account" is satisfied and "city" failed when the user cancels, "account" keeps its phase
  // and "city" becomes "skipped".
  const steps = (request.steps as { phase: string }[]).map((step) =>
    step.phase === 'satisfied' ? step : { ...step, phase: 'skipped' },
  )
  return { ...request, steps, terminal: true }
}

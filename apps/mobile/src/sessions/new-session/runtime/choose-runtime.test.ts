/*
 * Checks what a new task would work with, given what is known of the computer, what was remembered
 * and what the user picked. Small builders make models, providers and computers with just the
 * fields that the choice reads. One test lets the facts arrive in random order, a table covers the
 * starting choices without any pick, and the last ones cover a change of computer and the warnings
 * about a draft.
 */
import type { CatalogModel } from 'model-providers/catalog-record'
import type { RegistryProvider } from 'model-providers/provider-registry'
import type { AgentKind } from 'tamber-shared/agent-kind'
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, it, test } from 'vitest'
import type { NewSessionPreferences } from '../draft/new-session-preferences'
import { type ChosenByUser, chooseRuntime, isAgentSignedOut, isModelGone, type KnownComputer } from './choose-runtime'

const model = (id: string, more: Partial<CatalogModel> = {}): CatalogModel => ({
  ...{ id, name: id, mode: 'chat', contextWindow: 200_000, efforts: ['low', 'high'], defaultEffort: 'low', ...more },
})
/**
 * The route matters to isAgentSignedOut, which takes a provider without one as not serving the
 * agent; the access kind matters to the first choice for somebody who never chose.
 */
const provider = (id: string, agent: AgentKind, models: CatalogModel[], access = 'api') =>
  ({
    ...{ id, name: id, source: 'builtin', connected: true, agents: [agent], access: { kind: access } },
    routing: { [agent]: { authStrategy: 'gateway-key' } },
    models: { [agent]: models },
  }) as unknown as RegistryProvider
/**
 * No default is marked here, so haiku wins by coming first.
 */
const ANTHROPIC = provider('anthropic', 'claude-code', [model('haiku'), model('sonnet', { supportsFastMode: true })])
/**
 * The marked default stands second, which shows that the mark beats the order.
 */
const OPENAI = provider('openai', 'codex', [model('gpt'), model('gpt-mini', { newSessionDefault: ['codex'] })])
const PREFERENCES: NewSessionPreferences = {
  ...{ agentKind: null, workspaceKind: null, device: null, permissionModeByAgent: {} },
  ...{ workingDirByDevice: {}, remoteAgentByDevice: {}, hasConfirmedFullAccess: false },
}
/**
 * An undefined host runtime means that the computer has not answered yet. The null in computer()
 * below means that it has answered and nothing was used there, and only then may firstChoice
 * decide.
 */
const NOTHING_KNOWN: KnownComputer = {
  ...{ providers: [], catalogue: 'loading', capabilitiesOf: () => null, hostRuntimeOf: () => undefined },
}
const computer = (more: Partial<KnownComputer> = {}): KnownComputer => ({
  ...NOTHING_KNOWN,
  ...{ providers: [ANTHROPIC, OPENAI], catalogue: 'ready', hostRuntimeOf: () => null, ...more },
})
const runtime = (agentKind: AgentKind, id: string, providerId: string | null, effort = 'high') => ({
  ...{ agentKind, model: id, providerId, effort },
})

it('keeps what was picked, in whatever order the rest becomes known', () => {
  // Differs from the remembered agent and from the host's model below, so either of them taking
  // over would show.
  const pick = { ...runtime('claude-code', 'haiku', 'anthropic'), fastMode: false as const }
  for (let seed = 1; seed <= 200; seed++) {
    const random = seededRandom(seed)
    let known = NOTHING_KNOWN
    let preferences: NewSessionPreferences | null = null
    let chosen: ChosenByUser = {}
    const arrivals = {
      catalogue: () => (known = { ...known, providers: [ANTHROPIC, OPENAI], catalogue: 'ready' }),
      // Another computer's models, or none any more.
      renewal: () => (known = { ...known, providers: [OPENAI], catalogue: 'ready' }),
      // Answers with sonnet for whichever agent is asked.
      hostDefaults: () =>
        (known = { ...known, hostRuntimeOf: (agentKind) => runtime(agentKind, 'sonnet', 'anthropic') }),
      // Full access is remembered but not confirmed, so the mode has to stay 'default' until the
      // user picks one.
      preferences: () =>
        (preferences = {
          ...PREFERENCES,
          agentKind: 'codex',
          permissionModeByAgent: { codex: 'bypassPermissions', 'claude-code': 'bypassPermissions' },
        }),
      pick: () => (chosen = { ...chosen, runtime: pick }),
      permission: () => (chosen = { ...chosen, permissionMode: 'acceptEdits' }),
    }
    // The random numbers are drawn in the fixed order of the entries, so a seed gives the same
    // order of arrivals each time.
    const order = Object.entries(arrivals)
      .map((entry) => ({ entry, at: random() }))
      .sort((a, b) => a.at - b.at)
    const told: string[] = []
    for (const { entry } of order) {
      const [name, arrive] = entry
      arrive()
      told.push(name)
      const draft = chooseRuntime(known, preferences, chosen)
      // Before the pick only the permission mode is certain; from the pick on, agent, model and
      // provider must hold at every step, even when the renewed list has no anthropic.
      const expected = {
        ...(chosen.runtime && { agentKind: 'claude-code', model: 'haiku', providerId: 'anthropic' }),
        permissionMode: chosen.permissionMode ?? 'default',
      }
      // The message names the seed and the arrivals so far, enough to replay a failure.
      expect(draft, `seed ${seed}: ${told.join(', ')}`).toMatchObject(expected)
    }
  }
})

/**
 * Has what firstChoice asks of the product's own model: this id, built in, managed access and a
 * default for pi.
 */
const ZQ = provider('zq', 'pi', [model('zephyr', { newSessionDefault: ['pi'] })], 'managed')
const SUBSCRIBED = provider('chatgpt', 'codex', [model('gpt')], 'subscription')
// In the subscription case codex is chosen for chatgpt's sake, so only chatgpt's rows count and
// openai's gpt-mini is passed over although it is the marked default. For the reseller, no row has
// that provider, so another one that lists sonnet serves it. With opus nothing serves it, and
// since it was the host's memory and not a pick, the first row, haiku, takes its place. In the
// last case 'ask' comes first among the modes that are both known and offered, full access being
// left out.
test.each<[string, KnownComputer, Partial<NewSessionPreferences>, object]>([
  ['nothing is known', NOTHING_KNOWN, {}, { agentKind: 'claude-code', model: '' }],
  ['nobody ever chose', computer(), {}, { model: 'haiku', effort: 'low' }],
  ['the agent is remembered', computer(), { agentKind: 'codex' }, { model: 'gpt-mini', providerId: 'openai' }],
  ['the product brings a model', computer({ providers: [ANTHROPIC, ZQ] }), {}, { agentKind: 'pi', model: 'zephyr' }],
  [
    'a subscription pays, and a key costs',
    computer({ providers: [ZQ, OPENAI, SUBSCRIBED] }),
    {},
    { agentKind: 'codex', model: 'gpt', providerId: 'chatgpt' },
  ],
  [
    'the computer remembers a model',
    computer({ hostRuntimeOf: () => runtime('claude-code', 'sonnet', 'anthropic'), speedOf: () => true }),
    {},
    { model: 'sonnet', effort: 'high', fastMode: true },
  ],
  [
    'the computer remembers a model, and its list cannot be read anew',
    computer({ catalogue: 'loading', hostRuntimeOf: () => runtime('claude-code', 'sonnet', 'anthropic') }),
    {},
    { model: 'sonnet', providerId: 'anthropic' },
  ],
  [
    'its provider was signed out, and another has the model',
    computer({ hostRuntimeOf: () => runtime('claude-code', 'sonnet', 'reseller') }),
    {},
    { model: 'sonnet', providerId: 'anthropic' },
  ],
  [
    'the remembered model is gone',
    computer({ hostRuntimeOf: () => runtime('claude-code', 'opus', 'anthropic') }),
    {},
    { model: 'haiku' },
  ],
  [
    'full access was allowed by this account',
    computer(),
    { permissionModeByAgent: { 'claude-code': 'bypassPermissions' }, hasConfirmedFullAccess: true },
    { permissionMode: 'bypassPermissions' },
  ],
  [
    'the agent lacks the remembered mode',
    computer({ capabilitiesOf: () => ({ permissionModes: [{ id: 'bypassPermissions' }, { id: 'ask' }] }) as never }),
    { permissionModeByAgent: { 'claude-code': 'acceptEdits' } },
    { permissionMode: 'ask' },
  ],
])('begins when %s', (_, known, preferences, expected) => {
  // Nothing is chosen by the user here, and a case states only the preferences that differ from
  // the empty ones.
  expect(chooseRuntime(known, { ...PREFERENCES, ...preferences }, {})).toMatchObject(expected)
})

// The flag turns the pick into a wish: it stands if the new computer lists the model, else the
// choice falls to that computer's own rows.
it('takes a model along to another computer only if that has it', () => {
  const chosen = {
    runtime: { ...runtime('codex', 'gpt', 'openai'), fastMode: false as const },
    isRuntimeFromElsewhere: true,
  }
  expect(chooseRuntime(computer(), PREFERENCES, chosen)).toMatchObject({ model: 'gpt' })
  const other = computer({ providers: [provider('lab', 'codex', [model('llama')])] })
  expect(chooseRuntime(other, PREFERENCES, chosen)).toMatchObject({ model: 'llama', providerId: 'lab' })
})

it('tells a model that is gone from one whose agent runs elsewhere, and who is signed out', () => {
  // Without the flag the pick stands though no provider lists it, so the draft really carries the
  // model 'gone'.
  const draft = chooseRuntime(computer(), PREFERENCES, {
    runtime: { ...runtime('codex', 'gone', null), fastMode: false },
  })
  expect(isModelGone(computer(), draft)).toBe(true)
  // The other computer knows the model, so this one's list says nothing about it.
  expect(isModelGone(computer(), { ...draft, agentDeviceId: 'another' })).toBe(false)
  expect(isAgentSignedOut(computer(), draft)).toBe(false)
  // Anthropic is still connected but does not serve codex, so with openai disconnected nobody
  // does.
  expect(isAgentSignedOut(computer({ providers: [ANTHROPIC, { ...OPENAI, connected: false }] }), draft)).toBe(true)
})

/*
 * Joins the catalogue, the account's lists, the owner's own providers and the sign-ins into one
 * listing, from which agents, prices and phones are served. The listing is built on first demand
 * and kept until tellChanges drops it, so a change in a source must end in that call or the old
 * models stay in view. start recalls the kept catalogue and then refreshes, which repeats every
 * hour until stop. Catalogue and lists share one abort signal, so late answers change nothing.
 */
import { claudeSubscriptionOnlyForClaudeCode } from 'model-providers/catalog/built-in-catalog'
import { providersWithinLink } from 'model-providers/catalog/records-for-phones'
import { withRegistryModels } from 'model-providers/catalog/subscription-models'
import type { CatalogProvider } from 'model-providers/catalog-record'
import { isModelVisible, type ListedModel, listModels } from 'model-providers/model-list'
import { buildRegistry, getModel, type RegistryProvider } from 'model-providers/provider-registry'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { AgentCapabilities, OpenRecord, ProviderDirectory } from 'tamber-shared/records'
import { TRANSPORT_MAX_PAYLOAD_BYTES } from 'tamber-shared/reliable-transport'
import type { HostStore } from '../data/store.ts'
import type { PushToPhones } from '../desktop.ts'
import type { HostOptions } from '../types.ts'
import { AccountLists } from './account-lists.ts'
import { capabilitiesOf } from './agent-capabilities.ts'
import { CatalogUpdates } from './catalog-updates.ts'
import { type ModelPrice, pricesOf } from './model-prices.ts'
import { OwnProviders } from './own-providers.ts'
import { ReceivedShares } from './received-shares.ts'
import { FIRST_COMPUTER, NEVER_SIGNED_IN, NEW_COMPUTER, OTHER_COMPUTERS, type SignIns } from './sign-ins.ts'

const REFRESH_MS = 3_600_000
/** Leaves room for the answer around the list. */
const LARGEST_LIST_BYTES = TRANSPORT_MAX_PAYLOAD_BYTES - 65_536
/**
 * All three parts come from one build and are dropped together, so prices and lists fit each
 * other.
 */
interface Listing {
  /** With all that this computer's agents need. */
  providers: RegistryProvider[]
  /** With what phones may know. */
  forPhones: RegistryProvider[]
  prices: Record<string, ModelPrice>
}

/** The models that this computer's agents can use: out of the catalogue, from its owner and from their organisation. */
export class ComputerModels {
  private readonly options: HostOptions
  private readonly push: PushToPhones
  private readonly catalog: CatalogUpdates
  private readonly lists: AccountLists
  private readonly own: OwnProviders
  private readonly signIns: SignIns
  private readonly received: ReceivedShares
  private readonly ending = new AbortController()
  /**
   * Null means out of date or never asked for; current then builds it.
   */
  private listing: Listing | null = null
  private refreshTimer: ReturnType<HostOptions['clock']['setTimeout']> | null = null

  constructor(options: HostOptions, store: HostStore, push: PushToPhones) {
    const { modelService, machine, workFolder, clock } = options
    this.options = options
    this.push = push
    // Only an explicit false makes this one of the other computers; a missing isFirst counts as
    // first. The mark in the store outweighs both.
    const used = options.isFirst === false ? OTHER_COMPUTERS : FIRST_COMPUTER
    this.signIns = store.value(NEVER_SIGNED_IN, false) ? NEW_COMPUTER : used
    this.catalog = new CatalogUpdates(store, modelService, this.ending.signal)
    this.received = new ReceivedShares(options.providerShares)
    this.lists = new AccountLists(store, modelService, this.ending.signal)
    // Presets are passed as a function because each load replaces the catalogue; a plain value
    // would stay that of the bundled one.
    this.own = new OwnProviders(
      machine.disk,
      workFolder,
      clock,
      () => this.catalog.current.presets ?? [],
      () => this.tellChanges(),
    )
  }

  start(): void {
    // One after the other: side by side, a slow recall could put the kept catalogue back over a
    // fresher one.
    void this.catalog.recall().then(() => {
      this.tellChanges()
      return this.refresh()
    })
  }
  /** What is still under way then changes nothing any more. */
  stop(): void {
    // Aborted first: from here refresh returns before it arms a timer, so the one cleared below
    // has no successor.
    this.ending.abort()
    this.own.stop()
    if (this.refreshTimer) this.options.clock.clearTimeout(this.refreshTimer)
    this.refreshTimer = null
  }

  /** Asks the cloud for what is new; phones hear of it when there is something. */
  async refresh(): Promise<void> {
    const { modelService, clock } = this.options
    // Without a service no timer is armed either, as there is nobody to ask.
    if (!modelService || this.ending.signal.aborted) return
    // A refresh by hand replaces the waiting timer, so there is one at a time and the hour counts
    // from now.
    if (this.refreshTimer) clock.clearTimeout(this.refreshTimer)
    // Armed before anything is asked, so a failed round doesn't end the hourly ones.
    this.refreshTimer = clock.setTimeout(() => void this.refresh(), REFRESH_MS)
    // Shares and lists start before the catalogue is awaited and each tells its own news, so a
    // slow one doesn't hold back the rest.
    const lent = this.received.refresh().then((isNew) => isNew && this.push('tamber:model-catalog:changed', {}))
    const lists = this.lists.refresh().then(() => this.tellChanges())
    await this.catalog.refresh()
    this.tellChanges()
    await Promise.all([lists, lent])
  }

  get providers(): readonly RegistryProvider[] {
    return this.current().providers
  }
  get prices(): Readonly<Record<string, ModelPrice>> {
    return this.current().prices
  }

  directory(): ProviderDirectory<RegistryProvider> {
    const { forPhones } = this.current()
    // Its owner has shown and hidden nothing: what the catalogue says of each model holds.
    return { providers: forPhones, providerOrder: forPhones.map(({ id }) => id), modelVisibilityOverrides: {} }
  }

  /** What a new task may take, the models of each provider in the catalogue's order. */
  private offered(agent: AgentKind): ListedModel[] {
    // Starts from forPhones, so a new task is offered nothing that phones don't see in the
    // directory.
    return listModels({
      providers: this.current().forPhones,
      agent,
      providerScope: 'connected-for-agent',
      isVisible: (_, model) => isModelVisible(undefined, model.defaultEnabled),
    })
  }

  newTaskDefault(agent: AgentKind): ListedModel | undefined {
    const offered = this.offered(agent)
    // Of A, B and C, where only C names this agent as a default, C is taken; if none does, A; if
    // nothing is offered, undefined.
    return offered.find(({ model }) => model.newSessionDefault?.includes(agent)) ?? offered[0]
  }

  capabilities(agent: AgentKind): AgentCapabilities {
    return capabilitiesOf(
      agent,
      this.offered(agent).map(({ model }) => model),
    )
  }

  /** What others lend, as it is now. */
  async receivedCatalogs(): Promise<object[]> {
    await this.received.refresh()
    return this.received.catalogs()
  }

  /** Where an agent runs when that isn't its own computer; null when nobody is there. */
  placeOf(agentDeviceId: string): { name: string; providers: readonly RegistryProvider[] } | null {
    // What is lent goes before neighbours when both know the device id.
    const lent = this.received.placeOf(agentDeviceId)
    if (lent) return lent
    const neighbour = this.options.neighbours?.().find(({ deviceId }) => deviceId === agentDeviceId)
    // A neighbour that isn't running is treated like an unknown one.
    return neighbour?.isRunning ? { name: neighbour.name, providers: neighbour.providers() } : null
  }

  /** The model of a task, wherever its agent runs. */
  find(agent: AgentKind, session: OpenRecord) {
    const { model, providerId, agentDeviceId } = session
    // Without a device id the task runs here, and this object serves as the place through its own
    // providers getter.
    const place = typeof agentDeviceId === 'string' ? this.placeOf(agentDeviceId) : this
    const providers = place?.providers ?? []
    // The provider that the task names is tried first, then all in their order, so a task whose
    // provider is gone can still find its model elsewhere.
    const named = providers.filter(({ id }) => id === providerId)
    for (const provider of [...named, ...providers]) {
      const found = getModel(provider, String(model), agent)
      if (found) return found
    }
    return undefined
  }

  private current(): Listing {
    this.listing ??= this.list()
    return this.listing
  }

  private list(): Listing {
    const { isFirst = true, neighbours = () => [] } = this.options
    const { current: catalog } = this.catalog
    const { modelRegistry } = catalog
    const { signIns } = this
    const gateway = this.lists.gatewayModels(modelRegistry)
    const builtIn = catalog.providers.map((provider): CatalogProvider => {
      // Without a gateway list the catalogue's models stay in the row, but connections below marks
      // it as not connected.
      if (provider.id === 'zq') return gateway ? { ...provider, models: gateway } : provider
      const listed = claudeSubscriptionOnlyForClaudeCode(withRegistryModels(provider, modelRegistry))
      return listed.id === 'openai' ? withSpeeds(listed, signIns.ultrafast ?? []) : listed
    })
    // The first build opens the owner's file and begins to ask servers; their answers arrive later
    // through tellChanges, which leads to a new build.
    const own = this.own.build(catalog)
    const organization = this.lists.organizationProviders(modelRegistry)
    // Later pairs win: an own or organisation's provider with the id of a signed-in one decides
    // whether that id is connected.
    const connections = Object.fromEntries([
      ...signIns.providerIds.map((id) => [id, id !== 'zq' || gateway !== null]),
      ...[...own, ...organization].map(({ provider, isConnected }) => [provider.id, isConnected]),
    ])
    const all = [...builtIn, ...[...own, ...organization].map(({ provider }) => provider)]
    const members = neighbours().map(({ deviceId }) => ({ kind: 'device', agentDeviceId: deviceId }))
    const providers = buildRegistry({ ...catalog, providers: all }, connections, {}, signIns).map((provider) => {
      const described = own.find((item) => item.provider.id === provider.id)?.own
      const lent = signIns.lent[provider.id]
      // Takes the first computer, the owner's grouped flag and at least one neighbour. Two
      // neighbours make a group of three: the local member and one for each device.
      const isGrouped = isFirst && described?.grouped === true && members.length > 0
      return {
        ...provider,
        ...(lent && { remoteModelIds: lent }),
        ...((lent || described?.otherDevices || isGrouped) && { remoteInvocationEnabled: true }),
        ...(isGrouped && {
          group: { members: [{ kind: 'local' }, ...members.map((member) => ({ ...member, providerId: provider.id }))] },
        }),
      }
    })
    // Providers without agents are dropped before the cut to size, so they take no room from
    // useful ones.
    const forPhones = providersWithinLink(
      providers.filter(({ agents }) => agents.length > 0),
      LARGEST_LIST_BYTES,
    )
    return { providers, forPhones, prices: pricesOf(providers, modelRegistry) }
  }

  private tellChanges(): void {
    if (this.ending.signal.aborted) return
    const before = this.listing
    // Dropped before current is called, or the old list would be compared with itself. Only
    // forPhones counts: a change in prices alone takes effect without a push.
    this.listing = null
    // Nobody has asked yet: nobody knows anything that is no longer so.
    if (before && JSON.stringify(before.forPhones) !== JSON.stringify(this.current().forPhones))
      this.push('tamber:provider:changed', {})
  }
}

/** Only the account itself says which of its models have a second, faster speed. */
const withSpeeds = (provider: CatalogProvider, ultrafast: readonly string[]): CatalogProvider => ({
  ...provider,
  models: {
    ...provider.models,
    codex: provider.models.codex?.map((model) =>
      ultrafast.includes(model.id) ? { ...model, supportsUltrafastMode: true } : model,
    ),
  },
})

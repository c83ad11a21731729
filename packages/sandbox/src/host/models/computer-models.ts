/*
 * Merges the catalogue, the account's lists and the owner's own providers with the sign-ins into
 * one listing of providers, models and prices, and keeps it until something changes. Capabilities,
 * the default for a new task and the model of a task that runs here are read from that listing,
 * which is built on the first question. News from the sources goes through `tellChanges`, which
 * drops the listing and pushes to phones only when their part of it differs. `start` recalls the
 * catalogue before it asks for a newer one, and each `refresh` with a model service arranges the
 * next.
 */
import { claudeSubscriptionOnlyForClaudeCode } from 'model-providers/catalog/built-in-catalog'
import { providersWithinLink } from 'model-providers/catalog/records-for-phones'
import { withRegistryModels } from 'model-providers/catalog/subscription-models'
import type { CatalogModel, CatalogProvider } from 'model-providers/catalog-record'
import { isModelVisible, type ListedModel, listModels } from 'model-providers/model-list'
import { classifyVisionCapability } from 'model-providers/own-providers/vision'
import { buildRegistry, getModel, type RegistryProvider } from 'model-providers/provider-registry'
import { resolveModelReferencePrice } from 'model-providers/registry/reference-prices'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { AgentCapabilities, OpenRecord, ProviderDirectory } from 'tamber-shared/records'
import { TRANSPORT_MAX_PAYLOAD_BYTES } from 'tamber-shared/reliable-transport'
import type { HostStore } from '../data/store.ts'
import type { PushToPhones } from '../desktop.ts'
import type { HostOptions } from '../types.ts'
import { AccountLists } from './account-lists.ts'
import { agentName } from './agent-names.ts'
import { CatalogUpdates } from './catalog-updates.ts'
import { OwnProviders } from './own-providers.ts'
import { receivedShares } from './received-shares.ts'
import { FIRST_COMPUTER, NEVER_SIGNED_IN, NEW_COMPUTER, OTHER_COMPUTERS, type SignIns } from './sign-ins.ts'

/**
 * One hour, counted from the start of a round and not from its end.
 */
const REFRESH_MS = 3_600_000
/** Leaves room for the answer around the list. */
const LARGEST_LIST_BYTES = TRANSPORT_MAX_PAYLOAD_BYTES - 65_536
/**
 * The keys go out as ids and the texts as their labels, in this order, since `Object.entries`
 * keeps it.
 */
const PERMISSION_MODES = {
  default: 'Ask before changes',
  ask: 'Ask every time',
  acceptEdits: 'Accept edits',
  plan: 'Plan first',
  auto: 'Automatic',
  bypassPermissions: 'Never ask',
}

export interface ModelPrice {
  inputUsdPerMtok: number
  outputUsdPerMtok: number
  /**
   * A fraction and not a percentage; it is left out when nothing is taken off.
   */
  costDiscount?: number
}

interface Listing {
  /** With all that this computer's agents need. */
  providers: RegistryProvider[]
  /** With what phones may know. */
  forPhones: RegistryProvider[]
  /**
   * Keyed by model id alone, so a model that several providers carry has a single price here.
   */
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
  /**
   * `null` means that the listing has to be built again, which `current` does on the next
   * question.
   */
  private listing: Listing | null = null
  private refreshTimer: ReturnType<HostOptions['clock']['setTimeout']> | null = null

  constructor(options: HostOptions, store: HostStore, push: PushToPhones) {
    const { modelService, workFolder, clock } = options
    this.options = options
    this.push = push
    // Only an explicit `false` makes this one of the other computers; a missing `isFirst` counts
    // as the first. The stored flag on the next line wins over both.
    const used = options.isFirst === false ? OTHER_COMPUTERS : FIRST_COMPUTER
    this.signIns = store.value(NEVER_SIGNED_IN, false) ? NEW_COMPUTER : used
    this.catalog = new CatalogUpdates(store, modelService)
    this.lists = new AccountLists(store, modelService)
    // Both callbacks look things up when they are called, so presets that come with a later
    // refresh are seen without building this object again.
    this.own = new OwnProviders(
      workFolder,
      clock,
      () => this.catalog.current.presets ?? [],
      () => this.tellChanges(),
    )
  }

  /**
   * Returns before the catalogue is there. What was recalled is announced first, so that there is
   * something to offer while the cloud is still being asked.
   */
  start(): void {
    this.own.start()
    void this.catalog.recall().then(() => {
      this.tellChanges()
      return this.refresh()
    })
  }
  stop(): void {
    this.own.stop()
    if (this.refreshTimer) this.options.clock.clearTimeout(this.refreshTimer)
    this.refreshTimer = null
  }

  /** Asks the cloud for what is new; phones hear of it when there is something. */
  async refresh(): Promise<void> {
    const { modelService, clock } = this.options
    // Without a model service there is nothing to ask, so no timer is set either.
    if (!modelService) return
    // A call between two rounds replaces the waiting timer, which keeps a single chain of rounds.
    // The new timer is set before any request, so the next round comes even if this one fails.
    if (this.refreshTimer) clock.clearTimeout(this.refreshTimer)
    this.refreshTimer = clock.setTimeout(() => void this.refresh(), REFRESH_MS)
    // Started before the catalogue is awaited, so both requests run side by side. Each announces
    // its own result, and a slow one doesn't hold back the other; the last `await` makes the
    // caller's promise cover both.
    const lists = this.lists.refresh().then(() => this.tellChanges())
    await this.catalog.refresh()
    this.tellChanges()
    await lists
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
    // Reads the phones' part of the listing, so a provider that was left out there is not offered
    // for a new task either.
    return listModels({
      providers: this.current().forPhones,
      agent,
      providerScope: 'connected-for-agent',
      // The `undefined` stands where an owner's choice would go; with none, the model's own
      // `defaultEnabled` is what counts.
      isVisible: (_, model) => isModelVisible(undefined, model.defaultEnabled),
    })
  }

  /**
   * The first offered model that names this agent in `newSessionDefault` wins, otherwise the first
   * one offered. It is `undefined` when nothing is offered.
   */
  newTaskDefault(agent: AgentKind): ListedModel | undefined {
    const offered = this.offered(agent)
    return offered.find(({ model }) => model.newSessionDefault?.includes(agent)) ?? offered[0]
  }

  capabilities(agent: AgentKind): AgentCapabilities {
    const models = this.offered(agent).map(({ model }) => model)
    // The union over all offered models, in the order of first appearance: `low, high` and `low,
    // medium` give `low, high, medium`.
    const efforts = [...new Set(models.flatMap((model) => model.efforts))]
    return {
      agentKind: agent,
      displayName: agentName(agent),
      availableModels: models.map(({ name, ...model }) => ({ ...model, displayName: name })),
      effortLevels: efforts.map((id) => ({ id })),
      permissionModes: Object.entries(PERMISSION_MODES).map(([id, displayName]) => ({ id, displayName })),
      hasFastMode: models.some((model) => model.supportsFastMode === true),
      planMode: { supported: true },
      planModeSupported: true,
      supportsSessionAgentSwitch: true,
      supportsModelWindowSwitchGuard: true,
    }
  }

  /** Where an agent runs when that isn't its own computer; null when nobody is there. */
  placeOf(agentDeviceId: string): { name: string; providers: readonly RegistryProvider[] } | null {
    const { isFirst, neighbours } = this.options
    // Shares are looked up before neighbours, so a share wins if both should carry the same id.
    const share = receivedShares(isFirst).find((received) => received.agentDeviceId === agentDeviceId)
    if (share)
      return { name: `${share.owner.displayName}'s ${share.providerLabel}`, providers: share.catalog.providers }
    const neighbour = neighbours?.().find(({ deviceId }) => deviceId === agentDeviceId)
    // A neighbour that is known but not running gives `null`, just like an id that nobody has.
    return neighbour?.isRunning ? { name: neighbour.name, providers: neighbour.providers() } : null
  }

  /** The model of a task, wherever its agent runs. */
  find(agent: AgentKind, session: OpenRecord) {
    const { model, providerId, agentDeviceId } = session
    // Without an `agentDeviceId` the task runs here, and this object serves as the place through
    // its own `providers`. An id that leads nowhere gives `null`, hence no providers and no model;
    // it does not fall back to this computer.
    const place = typeof agentDeviceId === 'string' ? this.placeOf(agentDeviceId) : this
    const providers = place?.providers ?? []
    const named = providers.filter(({ id }) => id === providerId)
    // The provider that the task names is tried first, then all of them, so a model is still found
    // when its provider is gone but another one carries it. Trying the named one twice does no
    // harm, since it comes up again only after it had no match.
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
      // The gateway's own models replace those of the catalogue. When there are none (`null`), the
      // provider stays in the list as it is, but `connections` below marks it as not connected.
      if (provider.id === 'zq') return gateway ? { ...provider, models: gateway } : provider
      return claudeSubscriptionOnlyForClaudeCode(withRegistryModels(provider, modelRegistry))
    })
    const own = this.own.build(catalog)
    const organization = this.lists.organizationProviders(modelRegistry)
    // In `Object.fromEntries` a later pair replaces an earlier one with the same key, so what an
    // own or organisation provider says of its connection wins over the sign-ins.
    const connections = Object.fromEntries([
      ...signIns.providerIds.map((id) => [id, id !== 'zq' || gateway !== null]),
      ...[...own, ...organization].map(({ provider, isConnected }) => [provider.id, isConnected]),
    ])
    const all = [...builtIn, ...[...own, ...organization].map(({ provider }) => provider)]
    const members = neighbours().map(({ deviceId }) => ({ kind: 'device', agentDeviceId: deviceId }))
    const providers = buildRegistry({ ...catalog, providers: all }, connections, {}, signIns).map((provider) => {
      const described = own.find((item) => item.provider.id === provider.id)?.own
      const lent = signIns.lent[provider.id]
      // A group needs the first computer, an own provider marked as grouped and at least one
      // neighbour. With one neighbour `b`, provider `p` gets two members: the local one, and
      // device `b` with `providerId` `p`.
      const isGrouped = isFirst && described?.grouped === true && members.length > 0
      // Spreading `false` or `undefined` adds nothing, so the optional keys are absent and not set
      // to `false`. `lent` is tested for being there, so an empty list of lent models still
      // enables remote use.
      return {
        ...provider,
        ...(lent && { remoteModelIds: lent }),
        ...((lent || described?.otherDevices || isGrouped) && { remoteInvocationEnabled: true }),
        ...(isGrouped && {
          group: { members: [{ kind: 'local' }, ...members.map((member) => ({ ...member, providerId: provider.id }))] },
        }),
      }
    })
    // Providers that no agent can use are dropped before the size limit is applied, so they take
    // no room from the others. The prices are worked out from the full list instead.
    const forPhones = providersWithinLink(
      providers.filter(({ agents }) => agents.length > 0),
      LARGEST_LIST_BYTES,
    )
    return { providers, forPhones, prices: this.pricesOf(providers) }
  }

  /** By model. What the gateway asks for one holds before what others would. */
  private pricesOf(providers: readonly RegistryProvider[]): Record<string, ModelPrice> {
    const { modelRegistry } = this.catalog.current
    const priceOf = (providerId: string, { id, cost, currency, displayPricing }: CatalogModel): ModelPrice | null => {
      // A model's own cost comes first, and a missing currency counts as dollars. A cost in
      // another currency is passed over, and the reference price is looked up instead.
      if (cost && (currency ?? 'USD') === 'USD') return { inputUsdPerMtok: cost.input, outputUsdPerMtok: cost.output }
      const listed = resolveModelReferencePrice(modelRegistry, providerId, id, { currency: 'USD' })?.price
      if (!listed) return null
      const sold = displayPricing?.summary?.output?.[0]?.price
      // Only output prices are compared: listed at 15 and sold at 12 gives 1 - 12 / 15 = 0.2. A
      // selling price equal to or above the listed one gives 0, and then the key is left out.
      const costDiscount = sold !== undefined && sold < listed.outputPerMtok ? 1 - sold / listed.outputPerMtok : 0
      return {
        inputUsdPerMtok: listed.inputPerMtok,
        outputUsdPerMtok: listed.outputPerMtok,
        ...(costDiscount > 0 && { costDiscount }),
      }
    }
    // The gateway is sorted to the end because the last entry for a model id wins below. Entries
    // without a price are filtered out before that, so a gateway model with no known price does
    // not erase what another provider asks.
    const inOrder = providers.toSorted((a, b) => Number(a.id === 'zq') - Number(b.id === 'zq'))
    return Object.fromEntries(
      inOrder
        .filter(({ connected }) => connected)
        .flatMap((provider) =>
          Object.values(provider.models)
            .flatMap((models) => models ?? [])
            .map((model) => [model.id, priceOf(provider.id, model)] as const),
        )
        .filter((entry): entry is [string, ModelPrice] => entry[1] !== null),
    )
  }

  /**
   * The old listing is kept aside and the field emptied first, since `current` would otherwise
   * return the old one and the comparison would find no difference. A change in prices alone, or
   * in a provider that phones don't see, refreshes the listing without a push.
   */
  private tellChanges(): void {
    const before = this.listing
    this.listing = null
    // Nobody has asked yet: nobody knows anything that is no longer so.
    if (before && JSON.stringify(before.forPhones) !== JSON.stringify(this.current().forPhones))
      this.push('tamber:provider:changed', {})
  }
}

/** Whether a task's model can look at pictures; its name decides where nobody says so. */
export const canSee = (modelId: string, model: CatalogModel | undefined): boolean =>
  model?.supportsImageInput ?? classifyVisionCapability(modelId) !== 'no-vision'

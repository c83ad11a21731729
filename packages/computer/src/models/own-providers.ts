/*
 * Turns the entries of the owner's file into catalogue providers, and asks servers that nobody has
 * described which models they have. build is synchronous: its first call opens the file and starts
 * askAll in the background, then each entry goes through configOf with the answers at hand. A
 * changed file or changed answers call onChange, after which a new build shows the difference.
 * While such servers are in the file, askAll arms a timer for the next round, until stop.
 */
import type { CatalogProvider, ModelAccessCatalog, PresetRuntime, ProviderPreset } from 'model-providers/catalog-record'
import { type AskedAddress, askAddress } from 'model-providers/own-providers/ask-address'
import {
  bindDetectedProvider,
  matchOfficialProviders,
  providerDeploymentRoot,
} from 'model-providers/own-providers/deployment-detection'
import { projectSelectionAliases } from 'model-providers/own-providers/selection-alias-evidence'
import {
  buildUserProvider,
  type UserProviderConfig,
  type UserProviderRuntime,
} from 'model-providers/own-providers/user-providers'
import { isLoopbackProviderUrl } from 'model-providers/provider-rules'
import type { Clock, Timer } from 'tamber-shared/clock'
import type { Disk } from '../machine.ts'
import { type OwnProvider, OwnProviderFile } from './own-provider-file.ts'

const ASK_AGAIN_MS = 30_000
/** What nearly every model server understands. */
const USUAL_PROTOCOLS = { codex: 'openai-chat', pi: 'openai-chat' }

/**
 * A provider that isn't connected still appears here, for instance while its server is silent or
 * its key is missing.
 */
export interface BuiltOwnProvider {
  provider: CatalogProvider
  isConnected: boolean
  own: OwnProvider
}

/** The providers that the computer's owner describes, with the models that their servers say they have. */
export class OwnProviders {
  private readonly file: OwnProviderFile
  private readonly clock: Clock
  private readonly presets: () => readonly ProviderPreset[]
  private readonly onChange: () => void
  /** What sits at an address; null when nothing answers there. */
  private asked = new Map<string, AskedAddress | null>()
  private timer: Timer | null = null
  /** Only the answers to the latest round of questions count. */
  private round = 0

  constructor(disk: Disk, home: string, clock: Clock, presets: () => readonly ProviderPreset[], onChange: () => void) {
    this.clock = clock
    this.presets = presets
    this.onChange = onChange
    // onChange comes first, so entries that need no asking show at once; answers follow with their
    // own call.
    this.file = new OwnProviderFile(disk, home, () => {
      onChange()
      void this.askAll()
    })
  }

  stop(): void {
    // Makes askAll discard the answers under way, which also keeps it from arming a new timer.
    this.round++
    this.file.close()
    if (this.timer) this.clock.clearTimeout(this.timer)
  }

  /** From the first time on the file is followed, and the servers in it are asked. */
  build(catalog: ModelAccessCatalog): BuiltOwnProvider[] {
    if (this.file.open()) void this.askAll()
    return this.file.providers.flatMap((own) => {
      const config = this.configOf(own)
      // An entry whose preset the catalogue doesn't know is left out as a whole, even if it has an
      // address.
      if (!config) return []
      const built = buildUserProvider(config, catalog)
      const provider = catalog.modelRegistry ? projectSelectionAliases(built, catalog.modelRegistry) : built
      // Both undefined, not asked yet, and null, no answer, count as not there. Entries that need
      // no asking count as there without a test.
      const isThere = !this.isUnknown(own) || this.asked.get(keyOf(own)) != null
      return [{ provider, own, isConnected: isThere && (own.key !== undefined || config.auth?.method === 'none') }]
    })
  }

  /** Neither the owner nor the catalogue says which models are there. */
  private isUnknown({ preset, address, models }: OwnProvider): boolean {
    return (
      address !== undefined &&
      preset === undefined &&
      models === undefined &&
      matchOfficialProviders(address, this.presets()).length === 0
    )
  }

  private configOf(own: OwnProvider): UserProviderConfig | null {
    const { id, address, headers, key } = own
    const answer = this.asked.get(keyOf(own))
    const preset = presetOf(own, this.presets(), answer)
    if (own.preset !== undefined && !preset) return null
    // The owner's list goes before the server's answer; with neither, runtimeOf falls back to the
    // runtime's own models.
    const models = own.models ?? answer?.models
    const runtimeOf = (runtime: PresetRuntime): UserProviderRuntime => ({
      ...runtime,
      ...(headers && { headers }),
      models: models ?? runtime.models,
    })
    const runtimes: UserProviderConfig['runtimes'] = {}
    for (const agent of Object.keys(preset?.runtimes ?? {})) {
      // An address in the entry moves the preset to that server; an agent for which this yields no
      // runtime is skipped.
      const bound = preset && address ? bindDetectedProvider(preset, agent, address) : preset
      const runtime = bound?.runtimes[agent]
      if (runtime) runtimes[agent] = { ...runtimeOf(runtime), catalogPresetId: (preset as ProviderPreset).id }
    }
    // The owner's protocols replace the usual pair as a whole: with only pi given, codex gets no
    // runtime.
    if (!preset && address)
      for (const [agent, wireProtocol] of Object.entries(own.protocols ?? USUAL_PROTOCOLS))
        runtimes[agent] = runtimeOf({ baseUrl: chatAddress(address), wireProtocol, models: [] })
    // Whoever serves this computer alone needs no key.
    const isOpen = key === undefined && address !== undefined && isLoopbackProviderUrl(address)
    // new URL can't throw here, since reading the file refuses entries whose address doesn't
    // parse.
    const name = own.name ?? preset?.nameEn ?? preset?.name ?? (address ? new URL(address).host : id)
    return { id, name, auth: { method: isOpen ? 'none' : 'apiKey' }, runtimes }
  }

  /** Servers come and go: those under somebody's desk are asked again and again, each for a few seconds at most. */
  private async askAll(): Promise<void> {
    if (this.timer) this.clock.clearTimeout(this.timer)
    const round = ++this.round
    const unknown = this.file.providers.filter((own) => this.isUnknown(own))
    const answers = await Promise.all(
      unknown.map(async (own) => {
        const answer = await askAddress(own.address as string, (url, init) => fetch(url, init), { key: own.key })
        return [keyOf(own), answer] as const
      }),
    )
    // A newer round or stop has raised the number meanwhile: this round then leaves answers and
    // timer alone.
    if (round !== this.round) return
    const before = JSON.stringify([...this.asked])
    // Replaced as a whole, so servers that have left the file are forgotten.
    this.asked = new Map(answers)
    if (JSON.stringify(answers) !== before) this.onChange()
    // Counted from the end of a round. With no unknown server left the rounds cease, until the
    // file is saved anew.
    if (unknown.length > 0) this.timer = this.clock.setTimeout(() => void this.askAll(), ASK_AGAIN_MS)
  }
}

/**
 * The key is part of it because a server may answer differently to another one.
 */
const keyOf = ({ address, key }: OwnProvider) => JSON.stringify([address, key])

function presetOf(
  { preset, address }: OwnProvider,
  presets: readonly ProviderPreset[],
  answer: AskedAddress | null | undefined,
): ProviderPreset | undefined {
  // The owner's preset goes before the first kind that the server reported. If the catalogue lacks
  // that id, the result is undefined and the address isn't tried.
  const id = preset ?? answer?.kinds[0]
  if (id !== undefined) return presets.find((candidate) => candidate.id === id)
  return address === undefined ? undefined : matchOfficialProviders(address, presets)[0]
}

const chatAddress = (address: string) => {
  // A root R becomes R/v1, whatever path the owner wrote; if none is found, the address stays as
  // written.
  const root = providerDeploymentRoot(address)
  return root === undefined ? address : `${root}/v1`
}

import { decodeBase64 } from 'tamber-shared/base64'
import { asRecord } from 'tamber-shared/read-record'
import type { ComposerPlugin, OpenRecord } from 'tamber-shared/records'
import type { Desktop } from '../desktop.ts'
import { Refusal, unknownId } from '../refusal.ts'
import type { PluginProcess } from '../types.ts'
import { utf8Text } from '../utf8-text.ts'
import type { OpenPages } from './open-pages.ts'
import type { PageQuestion, PluginProgram } from './program.ts'
import { type CallMessage, TwoWayCalls } from './two-way-calls.ts'

export interface InstalledPlugin {
  /** By which phones name it. */
  instanceKey: string
  /** The folder among those that this machine has. */
  folder: string
  enabled: boolean
  approval: { state: 'approved'; revision: string } | { state: 'legacy-unapproved' | 'invalid' }
  /** When something last happened that nobody has seen on its page. */
  unreadAt?: number
  /** It has something to finish, and is started with the computer. */
  isAtWork?: boolean
  addedAt?: number
  /** What a newer version than the folder's says of itself. */
  changes?: OpenRecord
  /** Its pages may appear in tasks; or the user doesn't want to be asked about that. */
  uiCapabilityApproved?: true
  uiPromptSuppressed?: true
  /** It has crashed so often that it isn't started any more. */
  isFused?: boolean
}
interface Running {
  process: PluginProcess
  calls: TwoWayCalls
}
type Operation = keyof PluginProgram
type Answer<Name extends Operation> = Awaited<ReturnType<NonNullable<PluginProgram[Name]>>>

const INSTALLED = 'plugins'
/** Which plugin answers for which card. */
const CARDS = 'plugins of cards'
/** A computer comes with all others. */
const ONLY_IN_SHOP = ['notes', 'soil']
/** As they stand on a computer that has been in use for a while. */
const FIRST_STATES: Record<string, Partial<InstalledPlugin>> = {
  mail: { unreadAt: 1 },
  meter: { uiCapabilityApproved: true },
  twin: { uiPromptSuppressed: true },
}
const OTHER_COMPUTERS = { ...FIRST_STATES, calendar: { isFused: true } }
const keptName = (instanceKey: string) => `kept by plugin ${instanceKey}`

/** The plugins of this computer, each with a program of its own that runs once somebody needs it. */
export class Plugins {
  readonly pages: OpenPages
  private readonly desktop: Pick<Desktop, 'store' | 'push' | 'files' | 'blobs' | 'options'>
  private readonly running = new Map<string, Running>()
  private readonly crashed = new Set<string>()

  constructor(desktop: Plugins['desktop'], pages: OpenPages) {
    this.desktop = desktop
    this.pages = pages
  }

  installed(): InstalledPlugin[] {
    const { store, options } = this.desktop
    const known = store.value<InstalledPlugin[] | null>(INSTALLED, null)
    if (known) return known
    const names = options.plugins?.names() ?? []
    const states: typeof FIRST_STATES = options.isFirst === false ? OTHER_COMPUTERS : FIRST_STATES
    const own = names.filter((folder) => !ONLY_IN_SHOP.includes(folder))
    const first = own.map((folder): InstalledPlugin => {
      const approval = { state: 'approved', revision: globalThis.crypto.randomUUID() } as const
      return { instanceKey: folder, folder, enabled: true, approval, ...states[folder] }
    })
    store.setValue(INSTALLED, first)
    return first
  }
  save(plugins: readonly InstalledPlugin[]): void {
    for (const key of this.running.keys())
      if (!plugins.some(({ instanceKey, enabled }) => instanceKey === key && enabled)) this.stop(key)
    this.desktop.store.setValue(INSTALLED, plugins)
    this.desktop.push('tamber:remote-resources:changed', { collectionId: 'plugins' })
  }
  find(instanceKey: string): InstalledPlugin {
    const found = this.installed().find((plugin) => plugin.instanceKey === instanceKey)
    if (!found) throw unknownId('plugin')
    return found
  }
  change(instanceKey: string, changes: Partial<InstalledPlugin>): void {
    this.save(this.installed().map((one) => (one.instanceKey === instanceKey ? { ...one, ...changes } : one)))
  }

  manifestOf(instanceKey: string): OpenRecord & { id: string } {
    const text = utf8Text(this.file(instanceKey, 'manifest.json'))
    return { ...JSON.parse(text), ...this.find(instanceKey).changes }
  }
  file(instanceKey: string, path: string): Uint8Array {
    const { plugins } = this.desktop.options
    if (!plugins) throw unknownId('plugin')
    return plugins.read(this.find(instanceKey).folder, path)
  }
  paths(instanceKey: string): string[] {
    return this.desktop.options.plugins?.paths(this.find(instanceKey).folder) ?? []
  }
  /** As the phone's composer offers them. */
  forComposer(): ComposerPlugin[] {
    return this.installed().map(({ instanceKey, enabled }) => ({
      enabled,
      instanceKey,
      manifest: this.manifestOf(instanceKey),
    }))
  }

  /** Has the plugin's program do something. A program that is away is started first. */
  async call<Name extends Operation>(
    instanceKey: string,
    operation: Name,
    ...args: Parameters<NonNullable<PluginProgram[Name]>>
  ): Promise<Answer<Name>> {
    const { calls } = this.running.get(instanceKey) ?? this.start(instanceKey)
    return (await calls.call(operation, ...args)) as Answer<Name>
  }
  /** As the agent calls it in a task. Resolves to the name of the card that may stand there from now on. */
  async useTool(sessionId: string, instanceKey: string, name: string, input: OpenRecord): Promise<string> {
    const { store } = this.desktop
    const callId = globalThis.crypto.randomUUID()
    const cardId = JSON.stringify([sessionId, callId])
    await this.call(instanceKey, 'tool', name, input, cardId)
    store.setValue(CARDS, { ...store.value<Record<string, string>>(CARDS, {}), [cardId]: instanceKey })
    return callId
  }
  ownerOfCard(cardId: string): string | undefined {
    return this.desktop.store.value<Record<string, string>>(CARDS, {})[cardId]
  }
  hasCrashed(instanceKey: string): boolean {
    return this.crashed.has(instanceKey)
  }

  resume(): void {
    for (const { instanceKey, enabled, isAtWork } of this.installed()) if (enabled && isAtWork) this.start(instanceKey)
  }
  stopAll(): void {
    for (const instanceKey of [...this.running.keys()]) this.stop(instanceKey)
  }

  private stop(instanceKey: string): void {
    const running = this.running.get(instanceKey)
    this.running.delete(instanceKey)
    running?.process.stop()
    running?.calls.end('The plugin was stopped')
  }

  private start(instanceKey: string): Running {
    const { store, options } = this.desktop
    const { folder, enabled, isFused } = this.find(instanceKey)
    if (!enabled) throw new Refusal('PLUGIN_DISABLED', 'This plugin is switched off')
    if (isFused) throw new Refusal('PLUGIN_FUSED', 'This plugin has crashed too often')
    if (!options.plugins) throw unknownId('plugin')
    this.crashed.delete(instanceKey)
    const process = options.plugins.run(folder, {
      onMessage: (message) => void calls.take(message as CallMessage),
      onEnd: () => {
        if (this.running.get(instanceKey)?.process !== process) return
        this.running.delete(instanceKey)
        this.crashed.add(instanceKey)
        calls.end('The plugin has crashed')
      },
    })
    const calls = new TwoWayCalls(
      (message) => process.send(message),
      (name, args) => this.serve(instanceKey, name, args),
    )
    const running = { process, calls }
    this.running.set(instanceKey, running)
    calls.call('begin', store.value(keptName(instanceKey), {})).catch(() => undefined)
    return running
  }

  /** What the computer does for the program. */
  private serve(instanceKey: string, name: string, args: unknown[]): unknown {
    const { store, push, files, blobs, options } = this.desktop
    const [first, second] = args
    switch (name) {
      case 'keep':
        store.setValue(keptName(instanceKey), {
          ...store.value<OpenRecord>(keptName(instanceKey), {}),
          [String(first)]: second,
        })
        return null
      case 'setAtWork':
        store.setValue(
          INSTALLED,
          this.installed().map((one) => (one.instanceKey === instanceKey ? { ...one, isAtWork: first === true } : one)),
        )
        return null
      case 'cardChanged': {
        const resourceRefs = [{ collectionId: 'plugin-results', kind: 'card', id: first }]
        return push('tamber:remote-resources:changed', { collectionId: 'plugin-results', resourceRefs })
      }
      case 'send':
        return this.pages.send(instanceKey, String(first), second)
      case 'notify':
        return this.pages.notify(instanceKey, String(first))
      case 'markUnread':
        return this.change(instanceKey, { unreadAt: options.clock.now() })
      case 'ask':
        return this.pages.ask(String(first), asRecord(second) as unknown as PageQuestion)
      case 'writeFile':
        return files.write(String(first), String(second), files.root)
      case 'keepPicture':
        return blobs.keep(decodeBase64(String(first)) ?? new Uint8Array(), `picture.${String(second)}`)
      default:
        throw new Error(`The computer has no ${name} for plugins`)
    }
  }
}

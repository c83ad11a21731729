import type { AgentKind } from 'tamber-shared/agent-kind'
import type { StringStorage } from '@/lib/persisted-value'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore, type ReadableStore } from '@/lib/store'
import { type ModelMemory, type ModelMemorySlot, type RememberedChoices, readChoices, slotKey } from './model-memory'

type Field = keyof ModelMemorySlot
interface Change {
  scope: string
  slot: string
  field: Field
  modelId: string
  /** Undefined forgets it. */
  value: unknown
}

/**
 * Remembered choices under one storage key. They count at once; the stored ones join them when they have been read, and
 * until a read has succeeded nothing is written, or one failed read would cost everything that was stored.
 */
export class StoredChoices {
  /** One more at each change, for those who draw from the memory. */
  readonly version: ReadableStore<number>
  private readonly count = createStore(0)
  private readonly storage: StringStorage
  private readonly key: string
  private readonly inOrder = createSerialQueue()
  private readonly memories = new Map<string, Required<ModelMemory>>()
  private choices: RememberedChoices = {}
  /** What changed before the stored choices were known, the last word on each. */
  private unmerged: Map<string, Change> | null = new Map()

  constructor(storage: StringStorage, key: string) {
    this.storage = storage
    this.key = key
    this.version = this.count
  }

  /** Completes when the stored choices are there, or can't be read now; the next call tries again then. */
  hydrate(): Promise<void> {
    return this.inOrder(() => this.merge()).catch(() => undefined)
  }

  /** Another object after each change, so that who draws from it knows; the former ones go on working. */
  memoryOf(scope: string): Required<ModelMemory> {
    const memory = this.memories.get(scope) ?? this.createMemory(scope)
    this.memories.set(scope, memory)
    return memory
  }

  private createMemory(scope: string): Required<ModelMemory> {
    const change = (field: Field) => (agent: AgentKind, providerId: string, modelId: string, value?: unknown) => {
      if (scope && providerId && modelId && value !== '')
        this.change({ scope, slot: slotKey(agent, providerId), field, modelId, value })
    }
    const slot = (agent: AgentKind, providerId: string) => own(own(this.choices, scope), slotKey(agent, providerId))
    return {
      getEffort: (agent, providerId, modelId) => own(slot(agent, providerId)?.effortByModel, modelId),
      setEffort: change('effortByModel'),
      clearEffort: (...model) => change('effortByModel')(...model),
      getFast: (agent, providerId, modelId) => own(slot(agent, providerId)?.fastByModel, modelId),
      setFast: change('fastByModel'),
      clearFast: (...model) => change('fastByModel')(...model),
    }
  }

  private change(change: Change): void {
    const next = changed(this.choices, change)
    if (next === this.choices && !(this.unmerged && change.value === undefined)) return
    this.choices = next
    this.unmerged?.set(JSON.stringify([change.scope, change.slot, change.field, change.modelId]), change)
    this.tellChange()
    void this.inOrder(async () => {
      await this.merge()
      await this.storage.setItem(this.key, JSON.stringify(this.choices))
    }).catch(() => undefined)
  }

  private tellChange(): void {
    this.memories.clear()
    this.count.set((count) => count + 1)
  }

  private async merge(): Promise<void> {
    if (!this.unmerged) return
    const stored = readChoices(parse(await this.storage.getItem(this.key)))
    this.choices = [...this.unmerged.values()].reduce(changed, stored)
    this.unmerged = null
    this.tellChange()
  }
}

function parse(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text)
  } catch {
    return null
  }
}

const own = <Value>(record: Record<string, Value> | undefined, key: string): Value | undefined =>
  record && Object.hasOwn(record, key) ? record[key] : undefined

function changed(choices: RememberedChoices, { scope, slot, field, modelId, value }: Change): RememberedChoices {
  const slots = own(choices, scope) ?? {}
  const held: ModelMemorySlot = own(slots, slot) ?? { effortByModel: {}, fastByModel: {} }
  if (own<unknown>(held[field], modelId) === value) return choices
  const { [modelId]: _, ...others } = held[field] as Record<string, unknown>
  const entries = value === undefined ? others : { ...others, [modelId]: value }
  // Reading drops slots and scopes that became empty.
  return readChoices({ ...choices, [scope]: { ...slots, [slot]: { ...held, [field]: entries } } })
}

/*
 * Keeps which agent was chosen for each model, as JSON text under one storage key per scope. Loads
 * and saves go through the same queue, and both begin with read(), which parses the text,
 * publishes the choices in the state and hands back the whole stored record. A save merges its
 * change into that record, writes it, and only then publishes the result.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { StringStorage } from '@/lib/persisted-value'
import { asRecord, parseJson, readOneOf } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore } from '@/lib/store'

const KEY = 'zephyn:mobileModelPicker:v1:'

/** By model key. */
export type ChosenEngines = Readonly<Record<string, AgentKind>>

/**
 * Entries whose value is not in AGENT_KINDS are dropped, and a missing or malformed record gives
 * an empty map.
 */
function readEngines(record: unknown): ChosenEngines {
  const engines = Object.entries(asRecord(asRecord(record)?.engines) ?? {})
  const isKnown = (entry: [string, unknown]): entry is [string, AgentKind] => readOneOf(entry[1], AGENT_KINDS) !== null
  return Object.fromEntries(engines.filter(isKnown))
}

/** Which agent the user chose for each model, for one account, computer and use. */
export class EngineChoices {
  readonly state = createStore<{ engines: ChosenEngines; isLoaded: boolean; error: unknown }>({
    ...{ engines: {}, isLoaded: false, error: null },
  })
  private readonly storage: StringStorage
  private readonly key: string
  private readonly inOrder = createSerialQueue()

  constructor(storage: StringStorage, scope: string) {
    this.storage = storage
    this.key = KEY + scope
  }

  async load(): Promise<void> {
    // A failed read ends up in the state and never rejects here, while save() passes its failure
    // on to the caller.
    await this.inOrder(() => this.read()).catch((error) => this.state.set((state) => ({ ...state, error })))
  }

  /** Null forgets the choice. What is stored is read first: a change must not cost the other choices. */
  save(modelKey: string, agent: AgentKind | null): Promise<void> {
    return this.inOrder(async () => {
      const stored = await this.read()
      const { [modelKey]: held, ...others } = readEngines(stored)
      // Forgetting a choice that was never made compares null with null and writes nothing.
      if ((held ?? null) === agent) return
      const engines = agent ? { ...others, [modelKey]: agent } : others
      // The order of the spreads matters: the empty favorites only fill a gap, other stored fields
      // survive, and the new engines replace the stored ones.
      await this.storage.setItem(this.key, JSON.stringify({ favorites: [], ...stored, engines }))
      this.state.set({ engines, isLoaded: true, error: null })
    })
  }

  private async read() {
    const text = await this.storage.getItem(this.key)
    const stored = asRecord(text === null ? null : parseJson(text))
    const engines = readEngines(stored)
    // Equal content keeps the old object, so whoever compares by reference sees no change.
    const isNews = JSON.stringify(engines) !== JSON.stringify(this.state.get().engines)
    this.state.set((state) => ({ engines: isNews ? engines : state.engines, isLoaded: true, error: null }))
    return stored
  }
}

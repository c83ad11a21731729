import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { ModelMemory } from './model-memory'
import { StoredChoices } from './stored-choices'

/** How models come back for new tasks. One for the phone, whoever is signed in. */
const choices = new StoredChoices(keyValueStore, 'zqtm:draftModelMemory:v1')

export const hydrateDraftModelMemory = (): Promise<void> => choices.hydrate()
export const draftModelMemoryFor = (scope: string): Required<ModelMemory> => choices.memoryOf(scope)
export const useDraftModelMemoryVersion = (): number => useStore(choices.version)

import document from '../documents/model-registry.json' with { type: 'json' }
import type { ModelRegistry } from './registry-record.ts'

export const BUILT_IN_REGISTRY = document as unknown as ModelRegistry

import { type ModelMetadata, pickModelMetadata } from './model-metadata.ts'

const VENDOR_PREFIX = /^(openai|anthropic|google|x-ai|xai|deepseek|qwen)\//
/** "72b" and "8x7b" count parameters, not generations. */
const SIZE_TAG = /^[a-z][a-z/-]*\d+(\.\d+)?(x\d+(\.\d+)?)?[kmbt]([-_/.:]|$)/
const GENERATION = /^([a-z][a-z/-]*)(\d{1,3}(?:[.-]\d{1,3}(?=[.-]|$))*)((?:\D.*)?)$/s

interface Generation {
  family: string
  version: number[]
}

function generationOf(modelId: string): Generation | null {
  const id = modelId.toLowerCase().replace(VENDOR_PREFIX, '')
  if (SIZE_TAG.test(id)) return null
  const [, stem, version, tail] = GENERATION.exec(id) ?? []
  return version ? { family: `${stem}|${tail}`, version: version.split(/[.-]/).map(Number) } : null
}

function compareVersions(a: number[], b: number[]): number {
  for (let at = 0; at < Math.max(a.length, b.length); at++) {
    const difference = (a[at] ?? 0) - (b[at] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

/** The candidates that are older generations of the model, oldest first. */
export function previousModelGenerations<T>(modelId: string, candidates: readonly T[], idOf: (candidate: T) => string) {
  const own = generationOf(modelId)
  if (!own) return []
  return candidates
    .flatMap((candidate) => {
      const generation = generationOf(idOf(candidate))
      const isOlder = generation?.family === own.family && compareVersions(generation.version, own.version) < 0
      return isOlder ? [{ candidate, version: generation.version }] : []
    })
    .sort((a, b) => compareVersions(a.version, b.version))
    .map(({ candidate }) => candidate)
}

/** What a newer generation takes over from an older one. */
export function generationCapabilities(metadata: ModelMetadata): ModelMetadata {
  const { name, nativeApi, description, officialDocs, group, mode, ...capabilities } = pickModelMetadata(metadata)
  return capabilities
}

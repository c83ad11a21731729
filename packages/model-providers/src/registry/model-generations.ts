/*
 * Sorts model ids into families by the text around their version number, so that older generations
 * of a model can be listed or their capabilities handed on. generationOf splits an id, familiesOf
 * groups and orders the results, and both the index and the inheritance build on that order. Ids
 * without a recognisable version take no part.
 */
import { type ModelMetadata, mergeModelMetadata, pickModelMetadata } from './model-metadata.ts'

const VENDOR_PREFIX = /^(openai|anthropic|google|x-ai|xai|deepseek|qwen)\//
/** "72b" and "8x7b" count parameters, not generations. */
const SIZE_TAG = /^[a-z][a-z/-]*\d+(\.\d+)?(x\d+(\.\d+)?)?[kmbt]([-_/.:]|$)/
/**
 * Version parts have at most three digits and end at a dot, a hyphen or the end of the id.
 * 'gpt-4-0613' therefore has version 4 and the tail '-0613'.
 */
const GENERATION = /^([a-z][a-z/-]*)(\d{1,3}(?:[.-]\d{1,3}(?=[.-]|$))*)((?:\D.*)?)$/s

interface Generation {
  family: string
  version: number[]
}

function generationOf(modelId: string): Generation | null {
  const id = modelId.toLowerCase().replace(VENDOR_PREFIX, '')
  if (SIZE_TAG.test(id)) return null
  const [, stem, version, tail] = GENERATION.exec(id) ?? []
  // 'claude-3-5-sonnet' gives the family 'claude-|-sonnet' and the version [3, 5]. The tail is
  // part of the family, so differently named variants are not compared.
  return version ? { family: `${stem}|${tail}`, version: version.split(/[.-]/).map(Number) } : null
}

function compareVersions(a: number[], b: number[]): number {
  for (let at = 0; at < Math.max(a.length, b.length); at++) {
    // Absent parts count as 0, so 4 equals 4.0. Parts compare as numbers, which puts 3.10 after
    // 3.9.
    const difference = (a[at] ?? 0) - (b[at] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

/** The members of each family, oldest first. */
function familiesOf<T>(items: readonly T[], idOf: (item: T) => string) {
  const families = new Map<string, { item: T; version: number[] }[]>()
  for (const item of items) {
    const generation = generationOf(idOf(item))
    if (!generation) continue
    const { family, version } = generation
    const members = families.get(family)
    if (members) members.push({ item, version })
    else families.set(family, [{ item, version }])
  }
  for (const members of families.values()) members.sort((a, b) => compareVersions(a.version, b.version))
  return families
}

/** Answers which of the candidates are older generations of a model, oldest first. */
export function indexGenerations<T>(candidates: readonly T[], idOf: (candidate: T) => string) {
  const families = familiesOf(candidates, idOf)
  return (modelId: string): T[] => {
    const own = generationOf(modelId)
    const members = (own && families.get(own.family)) ?? []
    // Strictly older only: the model itself and others of the same version are left out. The model
    // asked about need not be among the candidates.
    return members.filter(({ version }) => own && compareVersions(version, own.version) < 0).map(({ item }) => item)
  }
}

export const previousModelGenerations = <T>(
  modelId: string,
  candidates: readonly T[],
  idOf: (candidate: T) => string,
): T[] => indexGenerations(candidates, idOf)(modelId)

/** What a newer generation takes over from an older one. */
export function generationCapabilities(metadata: ModelMetadata): ModelMetadata {
  // The fields named here stay with their own model; the rest, such as context window and efforts,
  // passes on.
  const { name, nativeApi, description, officialDocs, group, mode, ...capabilities } = pickModelMetadata(metadata)
  return capabilities
}

/** What each item takes over from the older generations among the others; the newest of these has the last word. */
export function inheritCapabilities<T>(
  items: readonly T[],
  idOf: (item: T) => string,
  metadataOf: (item: T) => ModelMetadata,
): Map<T, ModelMetadata> {
  const inherited = new Map<T, ModelMetadata>()
  for (const members of familiesOf(items, idOf).values()) {
    let older: ModelMetadata = {}
    let sameAge: typeof members = []
    for (const member of members) {
      const [peer] = sameAge
      // Members of one version wait in sameAge until a newer one appears, so they do not inherit
      // from each other. For versions 1, 2, 2, 3 the first gets nothing, both 2s get what 1 has,
      // and 3 gets the merge of all three.
      if (peer && compareVersions(peer.version, member.version) < 0) {
        older = mergeModelMetadata(older, ...sameAge.map(({ item }) => generationCapabilities(metadataOf(item))))
        sameAge = []
      }
      sameAge.push(member)
      inherited.set(member.item, older)
    }
  }
  return inherited
}

/*
 * Spoils a copy of a JSON-like document in at most one place, so that readers of such documents
 * can be tried on broken input. The seed feeds the random numbers that choose the path down, the
 * kind of harm and the nonsense put in.
 */
import { seededRandom } from 'tamber-shared/seeded-random'

type Json = Record<string, unknown> | unknown[]

const NONSENSE: unknown[] = [
  null,
  undefined,
  0,
  -1,
  1e308,
  '',
  ' ',
  '__proto__',
  [],
  {},
  [null],
  true,
  Number.NaN,
  'x'.repeat(5_000),
]

/** The document with one part replaced, dropped, doubled or renamed, wherever the seed leads. */
export function damaged<T extends Json>(document: T, seed: number): T {
  const random = seededRandom(seed)
  const pick = <V>(list: readonly V[]): V => list[Math.floor(random() * list.length)] as V
  // The caller's document stays whole, since all harm is done to this clone.
  const copy = structuredClone(document)
  let place: Json = copy
  for (let depth = 0; depth < 12; depth++) {
    const keys = Object.keys(place)
    if (keys.length === 0) break
    const key = pick(keys) as never
    const part: unknown = place[key]
    if (typeof part === 'object' && part !== null && random() < 0.85) {
      place = part as Json
      continue
    }
    // Below 0.15 the part goes, and below 0.3 an own "__proto__" is added; 0.35 doubles it in an
    // array but writes nonsense in an object.
    const harm = random()
    if (harm < 0.15) delete place[key]
    else if (harm < 0.3)
      Object.defineProperty(place, '__proto__', { value: part, enumerable: true, configurable: true })
    else if (harm < 0.4 && Array.isArray(place)) place.push(part)
    else place[key] = pick(NONSENSE) as never
    break
  }
  return copy
}

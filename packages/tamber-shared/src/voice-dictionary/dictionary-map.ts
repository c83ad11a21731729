/** Keys are whatever people dictate, "constructor" and "__proto__" included. */
export type DictionaryMap<T> = Record<string, T>

/**
 * Without a prototype, looking up "constructor" finds nothing inherited and "__proto__" is a key
 * like others.
 */
export const createDictionaryMap = <T>(): DictionaryMap<T> => Object.create(null)

export function copyDictionaryMap<T>(map?: DictionaryMap<T>): DictionaryMap<T> {
  const copy = createDictionaryMap<T>()
  // Also turns an ordinary object, such as one from JSON.parse, back into a map without a
  // prototype; undefined gives an empty one.
  for (const key of Object.keys(map ?? {})) copy[key] = (map as DictionaryMap<T>)[key] as T
  return copy
}

export function withDictionaryKey<T>(map: DictionaryMap<T> | undefined, key: string, value: T): DictionaryMap<T> {
  const copy = copyDictionaryMap(map)
  copy[key] = value
  return copy
}

export const hasDictionaryKey = (map: DictionaryMap<unknown>, key: string) => Object.hasOwn(map, key)

/**
 * Checks for an own key because the map may have an ordinary prototype, where a bare lookup of
 * "constructor" would return a function.
 */
export const dictionaryValue = <T>(map: DictionaryMap<T> | undefined, key: string): T | undefined =>
  map && Object.hasOwn(map, key) ? map[key] : undefined

/** Every key of both; what stands on both sides is merged. */
export function uniteDictionaryMaps<T>(a: DictionaryMap<T>, b: DictionaryMap<T>, merge: (a: T, b: T) => T) {
  const united = copyDictionaryMap(a)
  for (const [key, value] of Object.entries(b))
    united[key] = hasDictionaryKey(united, key) ? merge(united[key] as T, value) : value
  return united
}

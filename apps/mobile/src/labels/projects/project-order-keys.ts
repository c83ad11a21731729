import { collapseWorktreeDirForGrouping } from 'tamber-shared/project-dirs'

/** A host names its projects "local:" and the path; the phone, which orders several computers, puts the computer before it. */
const HOST_PREFIX = 'local:'
const MAX_KEYS = 10_000

export const isWindowsPath = (path: string): boolean => /^(?:[a-z]:[\\/]|\\\\|\/\/)/i.test(path)
export const isHostLocalProjectKey = (key: string): boolean => key.startsWith(HOST_PREFIX)
export const deviceProjectKeyPrefix = (deviceId: string): string => `device:${encodeURIComponent(deviceId)}:`

/** Distinct keys of a list from outside, in their order. */
export function normalizeSyncedProjectOrderList(value: unknown): string[] {
  const keys = new Set<string>()
  for (const entry of Array.isArray(value) ? value : []) {
    const key = typeof entry === 'string' ? entry.trim() : ''
    if (key) keys.add(key)
    if (keys.size >= MAX_KEYS) break
  }
  return [...keys]
}

export function hostLocalProjectKeysOnly(value: unknown): string[] {
  return normalizeSyncedProjectOrderList(value).filter(isHostLocalProjectKey)
}

/** One spelling for one project: a worktree counts as its repository, and Windows knows no letter case. */
export function normalizeProjectOrderPath(path: string): string {
  const trimmed = path.trim()
  const collapsed = collapseWorktreeDirForGrouping(withPlainSlashes(trimmed))
  return isWindowsPath(trimmed) || isWindowsPath(collapsed) ? collapsed.toLowerCase() : collapsed
}

/** "/" throughout on Windows and none at the end, except for a root. */
export function withPlainSlashes(path: string): string {
  let plain = isWindowsPath(path) ? path.replaceAll('\\', '/') : path
  while (plain.length > 1 && plain.endsWith('/') && !/^[a-z]:\/$/i.test(plain)) plain = plain.slice(0, -1)
  return plain
}

/** The form in which two keys are compared. */
export function foldProjectOrderKey(key: string): string {
  const trimmed = key.trim()
  const prefix = isHostLocalProjectKey(trimmed) ? HOST_PREFIX : /^device:[^:]*:/.exec(trimmed)?.[0]
  return prefix ? prefix + normalizeProjectOrderPath(trimmed.slice(prefix.length)) : trimmed
}

export function remapHostProjectKeyToController(deviceId: string, hostKey: string): string | null {
  const key = hostKey.trim()
  const prefix = deviceProjectKeyPrefix(deviceId)
  const known = [HOST_PREFIX, prefix].find((start) => key.startsWith(start))
  return known ? prefix + normalizeProjectOrderPath(key.slice(known.length)) : null
}

export function remapHostOrderToController(deviceId: string, hostKeys: readonly string[]): string[] {
  return distinct(hostKeys.map((key) => remapHostProjectKeyToController(deviceId, key)))
}

/** The host gets back its own spelling of every project that it knows. */
export function remapControllerOrderToHost(
  deviceId: string,
  keys: readonly string[],
  knownHostKeys: readonly string[] = [],
): string[] {
  const prefix = deviceProjectKeyPrefix(deviceId)
  const spellings = new Map<string, string>()
  for (const hostKey of knownHostKeys) {
    const fold = foldProjectOrderKey(hostKey)
    if (!spellings.has(fold)) spellings.set(fold, hostKey)
  }
  const hostKeys = keys.map((entry) => {
    const key = entry.trim()
    const candidate = key.startsWith(prefix) ? HOST_PREFIX + key.slice(prefix.length) : key
    if (!isHostLocalProjectKey(candidate)) return null
    const fold = foldProjectOrderKey(candidate)
    return spellings.get(fold) ?? fold
  })
  return distinct(hostKeys)
}

function distinct(keys: (string | null)[]): string[] {
  return [...new Set(keys.filter((key) => key !== null))]
}

/*
 * Keeps what the palettes have read in module memory, so that a palette opened again has something
 * to show at once. Both maps are meant for the same kind of key, which starts with the device and
 * so lets one device be evicted by prefix. Age removes nothing: an old scan is still returned,
 * marked as not fresh, and the caller decides whether to scan again.
 */
import type { AtResource, SlashCommand } from 'tamber-shared/records'

export const AT_RESOURCE_SCAN_TTL_MS = 60_000
/** How long a palette waits after the last change of a query before it scans. */
export const AT_RESOURCE_QUERY_DEBOUNCE_MS = 300

export interface AtResourceScan {
  items: AtResource[]
  truncated: boolean
}

const scans = new Map<string, { result: AtResourceScan; cachedAtMs: number }>()
const slashCommands = new Map<string, SlashCommand[]>()

export const buildComposerPaletteCacheKey = (
  deviceId: string,
  agentKind: string,
  workingDir: string,
  sessionId = '',
): string => [deviceId, agentKind, workingDir, sessionId].join('\0')

export function readAtResourceScanCache(
  cacheKey: string,
  now = Date.now(),
): { result: AtResourceScan; fresh: boolean } | null {
  const scan = scans.get(cacheKey)
  // At an age of exactly 60,000 ms a scan is no longer fresh.
  return scan ? { result: scan.result, fresh: now - scan.cachedAtMs < AT_RESOURCE_SCAN_TTL_MS } : null
}

export function writeAtResourceScanCache(cacheKey: string, result: AtResourceScan, cachedAtMs = Date.now()): void {
  scans.set(cacheKey, { result, cachedAtMs })
}

export const readSlashCommandCache = (cacheKey: string): SlashCommand[] | null => slashCommands.get(cacheKey) ?? null

export function writeSlashCommandCache(cacheKey: string, commands: SlashCommand[]): void {
  slashCommands.set(cacheKey, commands)
}

export function evictComposerPaletteCacheForDevice(deviceId: string): void {
  for (const cache of [scans, slashCommands]) {
    // The separator in the prefix keeps "pc1" from evicting the entries of "pc10".
    for (const key of [...cache.keys()]) if (key.startsWith(`${deviceId}\0`)) cache.delete(key)
  }
}

export function resetComposerPaletteCache(): void {
  scans.clear()
  slashCommands.clear()
}

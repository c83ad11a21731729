/*
 * Gets the ICE servers for a video connection. resolveDesktopIceServers races the given fetch
 * against a timeout, has parseDesktopIceConfig check the body, and falls back to the public STUN
 * servers if no servers come of it. `outcome` is updated as the steps are reached, and goes to the
 * optional report together with counts of the servers that are returned.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'

export const REMOTE_DESKTOP_ICE_CONFIG_PATH = '/api/device-link/ice-servers'
export const REMOTE_DESKTOP_ICE_CONFIG_TIMEOUT_MS = 8_000
/** Tell a phone its address as others see it; enough for most ways between phone and computer. */
export const REMOTE_DESKTOP_ICE_SERVERS = [
  { urls: 'stun:stun.cloudflare.com:3478' },
  { urls: 'stun:stun.l.google.com:19302' },
]

export interface DesktopIceServer {
  urls: string[]
  username?: string
  credential?: string
}
export interface IceConfigReport {
  outcome: 'configured' | 'empty' | 'invalid' | 'timeout' | 'request-failed'
  elapsedMs: number
  serverCount: number
  turnUrlCount: number
  turnUdpUrlCount: number
  turnTcpUrlCount: number
  turnTlsUrlCount: number
  status?: number
}

const MIN_LIFE_MS = 120_000
const MAX_LIFE_MS = 86_400_000
const MAX_SERVERS = 4
const MAX_URLS = 4
const ICE_URL =
  /^(stun|turns?):(?:([A-Za-z0-9](?:[A-Za-z0-9.-]*[A-Za-z0-9])?)|\[[0-9a-fA-F:.]+\]):(\d{1,5})(\?transport=(?:udp|tcp))?$/
const LABEL = /^[A-Za-z0-9](?:[A-Za-z0-9-]{0,61}[A-Za-z0-9])?$/

const invalid = () => new Error('INVALID_DESKTOP_ICE_CONFIG')

function isIceUrl(url: unknown): url is string {
  const match = typeof url === 'string' && url.length <= 512 && ICE_URL.exec(url)
  if (!match) return false
  const [, scheme, host, port, transport] = match
  if (Number(port) < 1 || Number(port) > 65_535) return false
  // `stun` takes no transport, `turns` must name tcp, and `turn` may name either or none.
  if (scheme === 'stun' && transport) return false
  if (scheme === 'turns' && transport !== '?transport=tcp') return false
  // `host` is undefined for a bracketed IPv6 address, which the pattern matches without capturing.
  // A name is checked label by label, so `a..b` fails on its empty label.
  return host === undefined || host.split('.').every((label) => LABEL.test(label))
}
const isSecret = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= 256

/** One bad entry refuses them all. */
export function parseDesktopIceConfig(body: unknown, now = Date.now()): DesktopIceServer[] {
  const { iceServers, expiresAt } = asRecord(body) ?? {}
  if (!Array.isArray(iceServers) || iceServers.length > MAX_SERVERS) throw invalid()
  // A null expiry is accepted only with an empty list; servers need a date string.
  if (iceServers.length === 0 && expiresAt === null) return []
  const life = typeof expiresAt === 'string' ? Date.parse(expiresAt) - now : Number.NaN
  // An unreadable date gives NaN, which fails both comparisons, hence the negated form. Exactly
  // two minutes left is refused, exactly 24 hours accepted.
  if (!(life > MIN_LIFE_MS && life <= MAX_LIFE_MS)) throw invalid()
  return iceServers.map((entry) => {
    const { urls, username, credential } = asRecord(entry) ?? {}
    const areUrls = Array.isArray(urls) && urls.length >= 1 && urls.length <= MAX_URLS && urls.every(isIceUrl)
    // The prefix covers `turn:` and `turns:`, so an entry with only stun URLs is refused.
    if (!areUrls || !urls.some((url) => url.startsWith('turn'))) throw invalid()
    if (!isSecret(username) || !isSecret(credential)) throw invalid()
    return { urls, username, credential }
  })
}

/** The servers to find a way with. Never fails: without an answer in time the public ones serve. */
export async function resolveDesktopIceServers(
  fetchConfig: () => Promise<unknown>,
  report?: (report: IceConfigReport) => void,
  clock: Clock = systemClock,
): Promise<DesktopIceServer[]> {
  const startedAt = clock.monotonic()
  let outcome: IceConfigReport['outcome'] = 'request-failed'
  let status: number | undefined
  let servers: DesktopIceServer[] = []
  // Compared by identity, so no fetched body can be mistaken for the timeout.
  const late = {}
  let timer: ReturnType<Clock['setTimeout']> | null = null
  const timeout = new Promise((resolve) => {
    timer = clock.setTimeout(() => resolve(late), REMOTE_DESKTOP_ICE_CONFIG_TIMEOUT_MS)
  })
  try {
    const body = await Promise.race([fetchConfig(), timeout])
    if (body === late) outcome = 'timeout'
    else {
      // Set ahead of parsing, so that a throw there is reported as invalid, while a failed fetch
      // leaves `request-failed`.
      outcome = 'invalid'
      servers = parseDesktopIceConfig(body, clock.now())
      outcome = servers.length > 0 ? 'configured' : 'empty'
    }
  } catch (error) {
    const failed = (error as { status?: unknown } | null)?.status
    if (Number.isInteger(failed) && Number(failed) >= 400 && Number(failed) <= 599) status = Number(failed)
  } finally {
    clock.clearTimeout(timer)
  }
  // Covers timeout, failure and an empty list alike. The outcome is settled by then, so a report
  // can say `empty` with a serverCount of 2.
  if (servers.length === 0) servers = REMOTE_DESKTOP_ICE_SERVERS.map(({ urls }) => ({ urls: [urls] }))
  try {
    report?.({ ...countUrls(servers), outcome, elapsedMs: elapsed(clock, startedAt), ...(status && { status }) })
  } catch {
    // The way to the computer does not hang on who writes it down.
  }
  return servers
}

const elapsed = (clock: Clock, since: number) => Math.max(0, Math.round(clock.monotonic() - since))

function countUrls(servers: DesktopIceServer[]) {
  const urls = servers.flatMap((server) => server.urls)
  // The colon keeps `turns:` out. A turn URL that names no transport is counted as UDP.
  const turn = urls.filter((url) => url.startsWith('turn:'))
  const tcp = turn.filter((url) => url.endsWith('?transport=tcp')).length
  const tls = urls.filter((url) => url.startsWith('turns:')).length
  return {
    serverCount: servers.length,
    turnUrlCount: turn.length + tls,
    turnUdpUrlCount: turn.length - tcp,
    turnTcpUrlCount: tcp,
    turnTlsUrlCount: tls,
  }
}

/*
 * Fetches suggestions to switch accounts before they are needed, offers each at most once before a
 * message, and sends the decision to the computer. The prefetch fills one map under a key of
 * device and session, and the offer takes from it without asking the computer for a new one. A
 * second map marks reads under way, so that a changed preference can void an answer that has yet
 * to come. Calls that fail or take too long end as "no suggestion" or are passed over, so they
 * don't stop the message.
 */
import { i18n } from '@/i18n/i18n'
import { withDeadline } from '@/lib/abort'
import { type Clock, systemClock } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import {
  describeMobileRebalance,
  type MobileRebalanceSuggestion,
  parseMobileRebalanceSuggestion,
} from './rebalance-suggestion'

export const PROVIDER_GROUP_REMOTE_CHANNEL = 'provider-group:remote'
export const SESSION_REBALANCE_QUERY_TIMEOUT_MS = 5_000
export const SESSION_REBALANCE_CACHE_MS = 600_000
const MAX_SUGGESTIONS = 100

export type GroupInvoke = (deviceId: string, channel: string, args: unknown[]) => Promise<unknown>
/** "remember": switch, and do so without a question from now on. "disable": no more of this for the task. */
export type RebalanceDecision = 'switch' | 'remember' | 'disable' | 'cancel'

/** Asked for ahead of time, so that nobody waits for it with a message in hand. Each is offered once. */
export const prefetchedRebalances = new Map<string, { at: number; suggestion: MobileRebalanceSuggestion | null }>()
export const inFlightRebalances = new Map<string, { invalidated: boolean }>()
/**
 * The NUL between the two ids keeps pairs apart that would otherwise join to the same string, such
 * as "a" with "bc" and "ab" with "c".
 */
export const rebalanceCacheKey = (hostDeviceId: string, sessionId: string): string => `${hostDeviceId}\0${sessionId}`

/** What was suggested before the user changed their mind about suggestions no longer counts. */
export function applyMobileSessionRebalancePreferencePatch(
  hostDeviceId: string,
  sessionId: string,
  patch: { providerGroupRebalanceEnabled?: unknown },
): void {
  // A patch that doesn't touch this preference leaves the suggestion alone; true and false both
  // drop it.
  if (typeof patch.providerGroupRebalanceEnabled !== 'boolean') return
  const key = rebalanceCacheKey(hostDeviceId, sessionId)
  prefetchedRebalances.delete(key)
  const read = inFlightRebalances.get(key)
  if (read) read.invalidated = true
}

export async function prefetchMobileSessionRebalance(
  invoke: GroupInvoke,
  hostDeviceId: string,
  sessionId: string,
  clock: Clock = systemClock,
): Promise<void> {
  const key = rebalanceCacheKey(hostDeviceId, sessionId)
  // One read at a time for each task; a second caller returns at once and doesn't wait for the
  // first.
  if (inFlightRebalances.has(key)) return
  const read = { invalidated: false }
  inFlightRebalances.set(key, read)
  const request = { action: 'rebalance-suggestion', sessionId }
  const answer = invoke(hostDeviceId, PROVIDER_GROUP_REMOTE_CHANNEL, [request])
  // A rejection or a timeout becomes null, which the parser turns into "no suggestion".
  const reply = await withDeadline(answer, SESSION_REBALANCE_QUERY_TIMEOUT_MS, clock).catch(() => null)
  // Removed before the check below, so that a voided read doesn't block the next prefetch.
  inFlightRebalances.delete(key)
  if (read.invalidated) return
  // A Map keeps the place of a key that is set again. Deleting first moves it to the end, so the
  // first key is the one stored longest ago.
  prefetchedRebalances.delete(key)
  prefetchedRebalances.set(key, { at: clock.now(), suggestion: parseMobileRebalanceSuggestion(reply) })
  // One entry is added at a time, so dropping one is enough: the 101st pushes out the first.
  const [oldest] = prefetchedRebalances.keys()
  if (prefetchedRebalances.size > MAX_SUGGESTIONS && oldest !== undefined) prefetchedRebalances.delete(oldest)
}

function takeSuggestion(key: string, now: number): MobileRebalanceSuggestion | null {
  const known = prefetchedRebalances.get(key)
  // Taken out whatever its age, and before the user is asked, so two offers at the same time can't
  // both show it.
  prefetchedRebalances.delete(key)
  return known && now - known.at <= SESSION_REBALANCE_CACHE_MS ? known.suggestion : null
}

const text = (key: string, values?: Record<string, unknown>) =>
  i18n.t(`session.providerGroupRebalance.${key}`, { ...values })

export function askMobileSessionRebalance(suggestion: MobileRebalanceSuggestion): Promise<RebalanceDecision> {
  const title = text('title', { label: suggestion.label })
  const message = describeMobileRebalance(suggestion)
  return new Promise((decide) => {
    const button = (name: string, decision: RebalanceDecision) => ({
      ...{ label: text(name), onPress: () => decide(decision) },
    })
    const keep = { ...button('cancel', 'cancel'), style: 'cancel' as const }
    // Opening the second alert decides nothing; the promise stays open until a button with a
    // decision is pressed.
    const showMore = () =>
      showAlert({ title, message, buttons: [keep, button('disable', 'disable'), button('remember', 'remember')] })
    const more = { label: text('moreOptions'), onPress: showMore }
    showAlert({ title, message, buttons: [keep, more, button('confirm', 'switch')] })
  })
}

interface RebalanceOffer {
  invoke: GroupInvoke
  hostDeviceId: string
  sessionId: string
  /** The message before which it is offered. */
  clientId: string
  ask: (suggestion: MobileRebalanceSuggestion) => Promise<RebalanceDecision>
  clock?: Clock
}

/** Offers another account when one was suggested, and does what the user says. Never fails. */
export async function offerMobileSessionRebalance(offer: RebalanceOffer): Promise<void> {
  const { invoke, hostDeviceId, sessionId, clientId, ask, clock = systemClock } = offer
  const suggestion = takeSuggestion(rebalanceCacheKey(hostDeviceId, sessionId), clock.now())
  if (!suggestion) return
  // The session id comes after the spread, so a request can't replace it.
  const call = (request: object) => invoke(hostDeviceId, PROVIDER_GROUP_REMOTE_CHANNEL, [{ ...request, sessionId }])
  // "auto" counts as a plain switch, so remember is sent as false.
  const decision = suggestion.kind === 'auto' ? 'switch' : await ask(suggestion)
  if (decision === 'cancel') return
  if (decision === 'disable') {
    // A rejection and a reply without ok: true both count as not turned off, and both lead to the
    // alert.
    const answer = call({ action: 'rebalance-preference', enabled: false }).then(
      (reply) => asRecord(reply)?.ok === true,
      () => false,
    )
    // A late answer counts too, but nobody waits for it.
    const settled = answer.then((isOff) => {
      // The local state changes just after the computer has confirmed; it then drops a suggestion
      // stored or requested meanwhile.
      if (isOff)
        applyMobileSessionRebalancePreferencePatch(hostDeviceId, sessionId, { providerGroupRebalanceEnabled: false })
      else showAlert({ title: text('disable'), message: text('disableFailed') })
    })
    // Bounds the wait to 5,000 ms. The chain itself runs on, so the alert may appear after this
    // function has returned.
    await withDeadline(settled, SESSION_REBALANCE_QUERY_TIMEOUT_MS, clock).catch(() => undefined)
    return
  }
  const { memberKey } = suggestion
  const remember = decision === 'remember'
  // Waits for the reply before the caller goes on; a failure is swallowed.
  await call({ action: 'rebalance-decision', clientId, memberKey, remember }).catch(() => undefined)
}

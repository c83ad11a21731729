/*
 * Provides the frame signing that belongs to the active self-hosted relay. `currentFrameAuth`
 * compares the route's key with that of the one state kept in `current`, replaces the state when
 * they differ, and prompts a periodic read of the owner's certificates. That read runs in the
 * background and feeds the authenticator, which can demand an earlier one when it meets an unknown
 * signer. A state that is no longer current refuses to sign or verify, even for callers that still
 * hold its `frameAuth`.
 */
import { RelayFrameAuthenticator } from 'tamber-shared/own-relay/relay-frame-authenticator'
import { getActiveSelfHostedRelay, type SelfHostedRelay, subscribeSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { abortAfter } from '@/lib/abort'
import { type Clock, systemClock } from '@/lib/clock'
import { log } from '@/lib/log'
import { httpRequest } from '@/platform/network/http'
import type { FrameAuth } from '../client-types'
import { mobileRelayAuthCrypto } from './relay-auth-crypto'
import { fetchRelayCertificates, type RelayFetch } from './relay-requests'

const PERIODIC_REFRESH_MS = 600_000
const DEMANDED_REFRESH_MS = 5_000
const CERTIFICATES_TIMEOUT_MS = 10_000

interface SigningState {
  key: string
  frameAuth: FrameAuth
  /** Reads the certificates again, unless that happened within so many milliseconds. */
  refresh(minGapMs: number): void
  stop(): void
}

/** Nothing passes: better no word from a computer than one that anybody could have written. */
const BLOCKING: FrameAuth = { sign: () => null, verify: () => false }

function keyOf(route: SelfHostedRelay | null): string | null {
  if (!route?.signing || !route.credential) return null
  const { deviceId, ownerPublicKey, seed } = route.signing
  // Every value the state is built from is part of the key, so a new credential or seed leads to a
  // new state, while a change of the relay's name does not.
  return [route.relayId, route.baseUrl, route.credential, deviceId, ownerPublicKey, seed].join('\n')
}

export function createRelayFrameAuthSource(fetch: RelayFetch, clock: Clock = systemClock) {
  let current: SigningState | null = null

  const drop = () => {
    const dropped = current
    // Cleared before the stop, so that the aborted read finds itself outdated and logs no warning.
    current = null
    dropped?.stop()
  }

  function createState(key: string, { relayId, baseUrl, credential, signing }: SelfHostedRelay): SigningState {
    let refreshing: AbortController | null = null
    let lastRefreshAt = Number.NEGATIVE_INFINITY
    const isCurrent = () => current === state
    const demand = () => {
      if (isCurrent()) state.refresh(DEMANDED_REFRESH_MS)
    }
    const { deviceId = '', seed = '', ownerPublicKey = '' } = signing ?? {}
    const authenticator = new RelayFrameAuthenticator({
      crypto: mobileRelayAuthCrypto,
      relayId,
      deviceId,
      seed,
      ownerPublicKey,
      now: clock.now,
      onUnknownSigner: demand,
    })

    async function readCertificates(controller: AbortController): Promise<void> {
      const limit = abortAfter(CERTIFICATES_TIMEOUT_MS, controller.signal, clock)
      try {
        const list = await fetchRelayCertificates(fetch, baseUrl, credential ?? '', limit.signal)
        // The route may have changed during the read; its list must not be used then.
        if (!isCurrent()) return
        const { rejected } = authenticator.setCertificates(list)
        if (rejected > 0) log('warn', 'device-link', 'ignored relay certificates not issued by the owner', { rejected })
      } catch {
        const message = 'relay certificate refresh failed; unverified frames remain blocked'
        if (isCurrent()) log('warn', 'device-link', message)
      } finally {
        limit.done()
        // Reset on failure too, or no later read could start.
        refreshing = null
      }
    }

    const state: SigningState = {
      key,
      frameAuth: {
        peerChallenge: { session: authenticator, state: (peer) => authenticator.peerChallenge(peer) },
        sign: (envelope) => (isCurrent() ? authenticator.sign(envelope) : null),
        verify(envelope) {
          if (!isCurrent()) return false
          const verdict = authenticator.verify(envelope)
          // The computer may have a new key.
          if (verdict === 'bad-signature') demand()
          return verdict === 'ok'
        },
      },
      refresh(minGapMs) {
        // One read at a time. The gap runs from the start of the last read, even a failed one: a
        // failure is followed by another read after ten minutes, or after five seconds on demand.
        if (refreshing || clock.now() - lastRefreshAt < minGapMs) return
        lastRefreshAt = clock.now()
        refreshing = new AbortController()
        void readCertificates(refreshing)
      },
      stop: () => refreshing?.abort(),
    }
    return state
  }

  /** How routed frames are signed and checked now; null while no relay of the user's own carries them. */
  function currentFrameAuth(): FrameAuth | null {
    const route = getActiveSelfHostedRelay()
    const key = keyOf(route)
    if (!route || !key) {
      drop()
      // A relay route that cannot sign blocks frames; null is kept for having no such route.
      return route ? BLOCKING : null
    }
    if (current?.key !== key) {
      drop()
      try {
        current = createState(key, route)
      } catch {
        // `current` is still null here, so the next call tries again.
        log('warn', 'device-link', 'self-hosted relay signing key is unusable')
        return BLOCKING
      }
    }
    // Runs on each call, but the gap lets a read through at most every ten minutes; there is no
    // timer behind it.
    current.refresh(PERIODIC_REFRESH_MS)
    return current.frameAuth
  }

  const unsubscribe = subscribeSelfHostedRelayRoute(() => {
    // Ends an outdated state as soon as the route changes. A new one is built by the next
    // `currentFrameAuth`.
    if (current && current.key !== keyOf(getActiveSelfHostedRelay())) drop()
  })
  return {
    currentFrameAuth,
    dispose() {
      unsubscribe()
      drop()
    },
  }
}

/** One for the process, like the route: another one would be another boot session for every computer. */
export const currentSelfHostedRelayFrameAuth = createRelayFrameAuthSource(httpRequest).currentFrameAuth

/*
 * Lets a companion's present home hand it over to another computer. While the sheet is visible,
 * the hook asks that home for its level and then for the computers it can reach, and offers the
 * fitting ones. `move` sends the request through the account's shared moves and ends in onMoved,
 * in onBusy, or back at the list with an error. The outcome is either the home's own answer or,
 * when that was lost, a finding about where the companion lives.
 */
import { useCallback, useEffect, useState } from 'react'
import {
  COMPANION_CLOUD_CAPS_CHANNEL,
  COMPANION_CLOUD_HAND_OVER_CHANNEL,
  COMPANION_CLOUD_REMOTE_HAND_OVER_VERSION,
  COMPANION_CLOUD_TARGETS_CHANNEL,
  type CompanionCloudRemoteActionResult,
  type CompanionCloudRemoteTarget,
  companionCloudCapsVersion,
  parseCompanionCloudRemoteActionResult,
  parseCompanionCloudRemoteTargets,
  type WhenBusy,
} from 'tamber-shared/companion-cloud'
import { MOBILE_INVOKE_TIMEOUT_OVERRIDES_MS } from 'tamber-shared/invoke-policy'
import { useChatClient } from '@/chat/client/use-chat-client'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { errorCode } from '@/lib/coded-error'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { useIsShown } from '@/lib/use-is-shown'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import type { CompanionMove } from './companion-moves'
import { cloudHomeTargets } from './home-switch'
import { companionMoves, homeReaderOf, newCompanionMove, tellWhereItLives } from './where-it-lives'

type Target = CompanionCloudRemoteTarget
export type HandOverNote = 'homeUnreachable' | 'homeOutdated' | 'noTargets' | 'devicesFailed'
export interface HandOverError {
  text: 'transferBusy' | 'switchConflict' | 'switchFailed' | 'switchUnknown'
  target: Target
}
export type HandOverState =
  | { kind: 'loading' }
  | { kind: 'note'; note: HandOverNote }
  | { kind: 'ready'; targets: readonly Target[] }
  /** `isCutOff`: the home no longer answers, and the phone looks for itself where the companion lives. */
  | { kind: 'moving'; target: Target; isCutOff: boolean }

export interface HandOverOptions {
  visible: boolean
  botId: string
  name: string
  homeDeviceId: string
  homeName: string
  selfDeviceId?: string | null
  onMoved(target: Target, move: CompanionMove): void
  /** The companion is at work: what is to become of that? */
  onBusy(target: Target): void
}

const LIMIT_MS = MOBILE_INVOKE_TIMEOUT_OVERRIDES_MS[COMPANION_CLOUD_HAND_OVER_CHANNEL] ?? 0

/** The computer has answered; one that went away in the middle may have let the companion go before. */
const wasRefused = (failure: unknown) =>
  !isAutoRecoveringRemoteError(failure) && errorCode(failure) !== 'DEVICE_OFFLINE'

/** A companion that somebody else has sent to the same computer is where it should be. */
const isAt =
  ({ deviceId }: Target) =>
  (answer: CompanionCloudRemoteActionResult) =>
    answer.ok || (answer.code === 'HOME_CONFLICT' && answer.homeDeviceId === deviceId)

/** Asks the companion's home where else it could live, and to let it go there. */
export function useHandOver(options: HandOverOptions) {
  const { visible, botId, name, homeDeviceId, homeName, selfDeviceId } = options
  const { invoke, openLink } = useDeviceLinkOperations()
  const account = useChatClient()
  const [state, setState] = useState<HandOverState>({ kind: 'loading' })
  const [error, setError] = useState<HandOverError | null>(null)
  const isShown = useIsShown(visible)

  const ask = useCallback(
    async (channel: string) => {
      // Opened before each question; a link that cannot be opened rejects just as a failed call
      // does, so callers handle both in one place.
      await openLink(homeDeviceId)
      return invoke(homeDeviceId, channel, [])
    },
    [homeDeviceId, invoke, openLink],
  )
  useEffect(() => {
    if (!visible) return
    // Belongs to this run of the effect alone. The cleanup sets it, so a slow answer from an
    // earlier home cannot overwrite what a later run has found.
    let isOver = false
    setState({ kind: 'loading' })
    setError(null)
    const look = async (): Promise<HandOverState> => {
      // A caps question that fails is read as null instead of throwing. That leaves
      // 'devicesFailed' to trouble with the list of targets that is asked for next.
      const level = companionCloudCapsVersion(await ask(COMPANION_CLOUD_CAPS_CHANNEL).catch(() => null))
      if (level === 0) return { kind: 'note', note: 'homeUnreachable' }
      if (level < COMPANION_CLOUD_REMOTE_HAND_OVER_VERSION) return { kind: 'note', note: 'homeOutdated' }
      // The sheet was closed or the home changed during the first question, so the second is not
      // sent. The state returned here is dropped below.
      if (isOver) return { kind: 'loading' }
      const reply = parseCompanionCloudRemoteTargets(await ask(COMPANION_CLOUD_TARGETS_CHANNEL))
      const targets = cloudHomeTargets(reply, homeDeviceId, selfDeviceId)
      return targets.length > 0 ? { kind: 'ready', targets } : { kind: 'note', note: 'noTargets' }
    }
    look().then(
      (found) => isOver || setState(found),
      () => isOver || setState({ kind: 'note', note: 'devicesFailed' }),
    )
    return () => {
      isOver = true
    }
  }, [visible, ask, homeDeviceId, selfDeviceId])

  const move = useSteadyCallback(async (target: Target, whenBusy?: WhenBusy) => {
    // The list to return to if the move fails. Called in any state but 'ready', the target is the
    // only computer known, so it becomes the whole list.
    const targets = state.kind === 'ready' ? state.targets : [target]
    setState({ kind: 'moving', target, isCutOff: false })
    setError(null)
    // With null the list comes back without an error, which the question about a busy companion
    // needs.
    const fail = (text: HandOverError['text'] | null) => {
      setState({ kind: 'ready', targets })
      setError(text && { text, target })
    }
    const from = { deviceId: homeDeviceId, name: homeName }
    const to = { deviceId: target.deviceId, name: target.name }
    // Made before the link is opened, so the time spent connecting already counts from its sentAt.
    const sent = newCompanionMove(account, { botId, name, from, to }, LIMIT_MS)
    const send = async (preSend: () => void): Promise<CompanionCloudRemoteActionResult> => {
      await openLink(homeDeviceId)
      // The first try carries two arguments, bot and target; the third, { whenBusy }, is added
      // only when a choice was passed in.
      const args = [botId, target.deviceId, ...(whenBusy ? [{ whenBusy }] : [])]
      const reply = await invoke(homeDeviceId, COMPANION_CLOUD_HAND_OVER_CHANNEL, args, { preSend })
      return parseCompanionCloudRemoteActionResult(reply)
    }
    const onLost = () => setState({ kind: 'moving', target, isCutOff: true })
    try {
      const moved = await companionMoves().carryOut(sent, {
        ...{ send, onLost, readHome: homeReaderOf(account) },
        isRefusal: wasRefused,
        hasMoved: isAt(target),
      })
      if ('home' in moved) {
        // May be empty, when it could not be found out where the companion lives. That is reported
        // as 'switchUnknown', not as a failure, because the move may still have happened.
        const { home } = moved
        // Whoever has closed the sheet meanwhile is told in another way.
        if (home && !isShown() && account.current()) tellWhereItLives(account, sent, home)
        // Sent from A to B: found at B calls onMoved, still at A gives 'switchFailed', and at some
        // third computer 'switchConflict'.
        if (home?.kind === 'moved') options.onMoved(target, sent)
        else fail(!home ? 'switchUnknown' : home.kind === 'stayed' ? 'switchFailed' : 'switchConflict')
        return
      }
      const { answer } = moved
      if (answer.ok || isAt(target)(answer)) options.onMoved(target, sent)
      else if (answer.code === 'BUSY' && !whenBusy) {
        // Only a BUSY to a request without whenBusy leads to the question. Once the choice has
        // been sent, another BUSY ends as 'transferBusy', so the user is not asked in circles.
        fail(null)
        options.onBusy(target)
      } else
        fail(
          answer.code === 'BUSY' ? 'transferBusy' : answer.code === 'HOME_CONFLICT' ? 'switchConflict' : 'switchFailed',
        )
    } catch {
      // Whatever carryOut throws ends here, so the sheet does not stay in 'moving'.
      fail('switchFailed')
    }
  })
  return { state, error, move }
}

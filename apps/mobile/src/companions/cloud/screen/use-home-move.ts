/*
 * Lets a screen offer other devices as a companion's home, asks the chat service for the change,
 * and keeps the outcome as state to draw. The picker half reads the device list and fills the
 * candidates. The move half sends a request and turns its answer, or the place where the home is
 * found when there is no answer, into a phase. A waiting phase is then followed until it becomes
 * idle or timeout. Phases change after an await only while the screen is still shown.
 */
import { useState } from 'react'
import { refusedStatus } from '@/chat/client/chat-checks'
import { useChatClient } from '@/chat/client/use-chat-client'
import { toDeviceListItems } from '@/device-link/devices/device-list-items'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { useIsShown } from '@/lib/use-is-shown'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import {
  type CloudSwitchState,
  cloudSwitchAfterSetHome,
  cloudSwitchCandidates,
  type SwitchTarget,
} from '../move/home-switch'
import { useFollowCompanion } from '../move/use-follow-companion'
import { companionMoves, homeReaderOf, newCompanionMove, tellWhereItLives } from '../move/where-it-lives'
import type { useCloudCompanionHome } from '../roster/use-cloud-companion-home'

export interface HomeMoveOptions {
  actorId: string
  botId: string
  name: string
  home: SwitchTarget
  /** As the chat service last said; null for a companion without a home. */
  expectedHomeId: string | null
  roster: ReturnType<typeof useCloudCompanionHome>
}
type Notice = 'noTargets' | 'devicesFailed' | 'switchUnknown'

/** So long a request to the chat service can be on its way. */
const REQUEST_LIMIT_MS = 30_000
/**
 * A status from 400 to 499 counts as a refusal: 409 does, 500 does not, so a server error leaves
 * the outcome open.
 */
const wasRefused = (error: unknown) => refusedStatus(error) >= 400 && refusedStatus(error) < 500

/** Moves a companion by the chat service, which needs no answer of its home, and follows it until it is there. */
export function useHomeMove({ actorId, botId, name, home, expectedHomeId, roster }: HomeMoveOptions) {
  const account = useChatClient()
  const { readDeviceList } = useDeviceLinkOperations()
  const [state, setState] = useState<CloudSwitchState>({ phase: 'idle' })
  const [notice, setNotice] = useState<Notice | null>(null)
  const [candidates, setCandidates] = useState<readonly SwitchTarget[]>([])
  const [isPicking, setPicking] = useState(false)
  const [isReading, setReading] = useState(false)
  const isShown = useIsShown()
  // Covers reading the list and both running phases of a move. Timeout, failed and conflict are
  // ends, so the picker can be opened again after them.
  const isBusy = isReading || state.phase === 'requesting' || state.phase === 'waiting'
  const follow = useFollowCompanion()

  const openPicker = useSteadyCallback(async () => {
    if (isBusy) return
    setNotice(null)
    setReading(true)
    try {
      const { devices } = await readDeviceList()
      if (!isShown()) return
      const found = cloudSwitchCandidates(
        toDeviceListItems(devices, Date.now(), revokedDevicesStore.ids.get()),
        home.deviceId,
      )
      setCandidates(found)
      if (found.length > 0) setPicking(true)
      else setNotice('noTargets')
    } catch {
      if (isShown()) setNotice('devicesFailed')
    } finally {
      if (isShown()) setReading(false)
    }
  })

  const move = useSteadyCallback(async (target: SwitchTarget) => {
    setPicking(false)
    setNotice(null)
    setState({ phase: 'requesting', target })
    const sent = newCompanionMove(account, { botId, name, from: home, to: target }, REQUEST_LIMIT_MS)
    // A phase reached after the request passes through here. Once the screen is gone, neither the
    // state nor the roster is touched.
    const end = (next: CloudSwitchState) => {
      if (!isShown()) return
      setState(next)
      void roster.refresh()
    }
    const goAfter = async (next: CloudSwitchState) => {
      end(next)
      // A move under way ends twice: first as waiting, so that the screen shows it, then as idle
      // or timeout once the follower has settled.
      if (next.phase === 'waiting') end((await follow(sent)) ? { phase: 'idle' } : { phase: 'timeout', target })
    }
    try {
      const moved = await companionMoves().carryOut(sent, {
        send: (beforeSending) => roster.setHome(actorId, target.deviceId, expectedHomeId, beforeSending),
        isRefusal: wasRefused,
        // Only the phase is read from this result, so the time given is 0; the state that is kept
        // is worked out again below with the real time.
        hasMoved: (answer) => cloudSwitchAfterSetHome(target, answer, 0).phase === 'waiting',
        readHome: homeReaderOf(account),
      })
      // Awaited before returning, so that an error while following still lands in the catch below
      // and ends as failed.
      if ('answer' in moved) return await goAfter(cloudSwitchAfterSetHome(target, moved.answer, Date.now()))
      const { home: found } = moved
      // With the screen gone, the phases set below reach nobody, so the place found is told by
      // this other way, provided the account is still the current one.
      if (!isShown() && found && account.current()) tellWhereItLives(account, sent, found)
      if (!found) {
        // Without a known home the move has neither failed nor succeeded. The notice says so, and
        // idle frees the picker.
        setNotice('switchUnknown')
        end({ phase: 'idle' })
      } else if (found.kind === 'moved') await goAfter({ phase: 'waiting', target, since: Date.now() })
      else if (found.kind === 'stayed') end({ phase: 'failed', target })
      else end({ phase: 'conflict', homeDeviceId: found.homeDeviceId })
    } catch {
      end({ phase: 'failed', target })
    }
  })
  return { state, notice, candidates, isPicking, isBusy, openPicker, closePicker: () => setPicking(false), move }
}

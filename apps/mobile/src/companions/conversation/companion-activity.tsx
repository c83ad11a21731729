/*
 * Draws what a companion is doing above the composer, and the requests it has for the user under
 * its own name and face. The activity is derived from the messages shown, the session's run status
 * and the link to its device, which together give a label. Without a label there is no status to
 * draw.
 */
import { View } from 'react-native'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { PendingRequests } from '@/sessions/requests/pending-requests'
import type { SessionPlace } from '@/sessions/session-screen/session-place'
import { type ShownConversation, useSessionScreen } from '@/sessions/session-screen/session-screen-context'
import { useSessionRunStatus } from '@/sessions/store/use-session-store'
import { useCompanion } from './use-companion'
import { COMPANION_STATUS_AVATAR_SIZE, CompanionWorkingStatus } from './working/companion-working-status'
import { useCompanionWorkingLabel } from './working/use-companion-working-label'
import { type CompanionPhase, companionWorkingPhase } from './working/working-phase'

/**
 * With no conversation shown yet, the phase is that of an empty list of messages.
 */
const phaseOf = (shown: ShownConversation | null) => companionWorkingPhase(shown?.messages ?? [])
/**
 * Only the phase and the turn are compared, so more text within the same phase counts as no
 * change.
 */
const isSamePhase = (a: CompanionPhase, b: CompanionPhase) => a.phase === b.phase && a.turnId === b.turnId

/** Above the composer: what the companion is doing. Its place is kept while it is about to begin. */
export function CompanionActivity({ isAwaited }: { isAwaited: boolean }) {
  const screen = useSessionScreen()
  const { deviceId, sessionId } = screen.place
  const { botId, name, avatar, online } = useCompanion(screen)
  const { isRunning, reconnectAttempt } = useSessionRunStatus(sessionId)
  const isLinked = useDeviceConnection(deviceId).status === 'online'
  const said = useStore(screen.conversation, phaseOf, isSamePhase)
  // A running session counts as active only while its device is linked, as the run status alone
  // can't tell that the device is out of reach.
  const label = useCompanionWorkingLabel({
    ...{ sessionId, deviceId, botId, said, reconnectAttempt },
    active: isRunning && isLinked,
  })
  // An empty box of 32 holds the place while an answer is awaited, so that the layout has room
  // before the label comes; otherwise nothing is drawn.
  if (!label) return isAwaited ? <View style={{ height: 32 }} /> : null
  const face = { avatar, name, deviceId, online }
  return (
    <CompanionWorkingStatus
      label={label}
      avatar={<RemoteCompanionAvatar framed {...face} size={COMPANION_STATUS_AVATAR_SIZE} />}
    />
  )
}

/** What the companion wants to know, asked in its name. */
export function CompanionRequests({ deviceId, sessionId }: SessionPlace) {
  const { name, avatar, online } = useCompanion(useSessionScreen())
  const face = <RemoteCompanionAvatar framed {...{ avatar, name, deviceId, online }} size={24} />
  // The avatar is handed over as a ready element, so the requests need not know how a companion's
  // face is drawn.
  return <PendingRequests {...{ deviceId, sessionId }} companion={{ name, avatar: face }} />
}

/*
 * Picks the words for a companion at work from the live activity in the session store, the phase
 * read from its messages and the state of reconnecting. A reconnect comes first, then the
 * generated copy for the phase. Null means that no line is shown.
 */
import { useTranslation } from '@/i18n/use-translation'
import type { UnknownRecord } from '@/lib/read-record'
import { isCompactingWorkingStatus, readWorkingPhase } from '@/sessions/presentation/work/working-phases'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'
import { useCompanionGenerationCopy } from './use-companion-generation-copy'
import type { CompanionPhase } from './working-phase'

interface WorkingOptions {
  sessionId: string
  deviceId: string
  botId: string
  /** The caller sees it at work. */
  active: boolean
  /**
   * The phase told by the messages, used when the live activity names none.
   */
  said: CompanionPhase
  reconnectAttempt: UnknownRecord | null
}

/**
 * Live phases in which the label is withheld even if the caller still sees work going on.
 */
const QUIET_PHASES = ['needs-interaction', 'error', 'completed']
const RETRY_TEXTS: Record<string, string> = { overload: 'modelBusyRetrying', 'rate-limit': 'rateLimitRetrying' }

/** What the companion is doing, in a few words; null when nothing is to be said. */
export function useCompanionWorkingLabel(options: WorkingOptions): string | null {
  const { sessionId, deviceId, botId, active, said, reconnectAttempt } = options
  const { t } = useTranslation()
  // Called only for its subscription: the store is read directly below, and without this a change
  // there would not render anew.
  useRemoteHomeStatusVersion()
  const live = store.getSessionLiveActivity(sessionId, deviceId)
  const compacting = isCompactingWorkingStatus(live?.compactDetail) ? 'compacting' : null
  // The live phase wins, then compacting, then what the messages tell.
  const phase = readWorkingPhase(live?.workingPhase) ?? compacting ?? said.phase
  // A reconnect is shown even without a phase.
  const isShown = active && !QUIET_PHASES.includes(live?.phase ?? '') && (reconnectAttempt !== null || phase !== null)
  // The hook has to run on every render, so it comes before the returns. The phase "thinking"
  // merely fills a required field; the copy goes unused while nothing is shown or a reconnect has
  // its own text.
  const copy = useCompanionGenerationCopy({
    ...{ deviceId, botId, phase: phase ?? 'thinking', turnId: said.turnId },
    active: isShown && reconnectAttempt === null,
  })
  if (!isShown) return null
  if (!reconnectAttempt) return copy
  // A kind that is not in the table, or none at all, reads as a network reconnect.
  return t(`session.screen.${RETRY_TEXTS[String(reconnectAttempt.kind)] ?? 'networkReconnecting'}`)
}

/*
 * Chooses the team row of the session menu: a worker gets a way to its lead, a session that can
 * lead gets a way to its team, and others get nothing. The team row asks the computer for its
 * status while the menu is visible and can be pressed only once that is 'ready'. The lead row
 * appears when the lead's id is known and opens that session on the device where it lives.
 */
import { Users } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { type AgentKind, agentKindForSession } from 'tamber-shared/agent-kind'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { remoteSessionStore as store } from '../store/remote-session-store'
import {
  brumeCollabEntryHint,
  isBrumeCollabEligible,
  readBrumeCollabEntryStatus,
  type TeamEntryStatus,
  type TeamWorkplace,
} from './team-entry'
import { leadDeviceIdOf, useOpenCollabSession } from './use-open-team-worker'
import { useBrumeWorkerLeadSessionId } from './use-team'

/** To the team that the task leads, or from a worker to its lead. Where there can be no team, the row says why. */
export function TeamMenuRow({ visible }: { visible: boolean }) {
  const { session } = useSessionScreen()
  // Has to come before the eligibility check, which turns away exactly these sessions and would
  // leave them without a row.
  if (session?.brumeRole === 'worker' || session?.brumeRemoteLead) return <LeadRow />
  return isBrumeCollabEligible(session) ? <TeamRow visible={visible} /> : null
}

/**
 * A hook rather than a constant, since the colour follows the theme.
 */
function useRowIcon() {
  const { colors } = useTheme()
  return <Users size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
}

function TeamRow({ visible }: { visible: boolean }) {
  const { t } = useTranslation()
  const { session, sheet, transport } = useSessionScreen()
  return (
    <TeamEntryRow
      {...{ visible, transport, session }}
      agent={agentKindForSession(session?.agentKind)}
      label={t('session.collab.title')}
      onPress={() => sheet.set({ kind: 'team' })}
      testID="session.menu.team"
    />
  )
}

/**
 * The session may be null and needs only the fields that decide, so the row can also serve a task
 * that has not begun.
 */
interface EntryProps {
  visible: boolean
  transport: MobileTamberTransport
  session: TeamWorkplace | null
  agent: AgentKind
  label: string
  onPress: () => void
  testID: string
}

/** Where there can be no team, it says why. */
export function TeamEntryRow({ visible, transport, session, agent, label, onPress, testID }: EntryProps) {
  const [status, setStatus] = useState<TeamEntryStatus | 'loading'>('loading')
  const icon = useRowIcon()
  // biome-ignore lint/correctness/useExhaustiveDependencies: what decides stands in these fields of the session
  useEffect(() => {
    // A hidden menu asks nothing; each time it becomes visible the status is read anew, and the
    // previous one stays on the row until the answer is there.
    if (!visible) return
    // Drops an answer that arrives after the menu was hidden, the fields changed or the row went
    // away, so a slow old reply cannot overwrite a newer one.
    let isCurrent = true
    // Needs no catch, because failures come back as 'unsupported' or 'unavailable' and end up as
    // the row's hint.
    void readBrumeCollabEntryStatus(transport, session, agent).then((found) => isCurrent && setStatus(found))
    return () => {
      isCurrent = false
    }
  }, [visible, transport, agent, session?.brumeRole, session?.workingDir, session?.workspaceKind])
  return (
    <ContextSheetRow
      icon={icon}
      label={label}
      detail={brumeCollabEntryHint(status) ?? undefined}
      trailing="chevron"
      disabled={status !== 'ready'}
      dismissBeforePress
      onPress={onPress}
      testID={testID}
    />
  )
}

function LeadRow() {
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { place, transport } = screen
  const { connectionEpoch } = useDeviceConnection(place.deviceId)
  const open = useOpenCollabSession(place.sessionId)
  const icon = useRowIcon()
  const leadId = useBrumeWorkerLeadSessionId({ tamber: transport, workerSessionId: place.sessionId, connectionEpoch })
  // Stands after all hooks, which must run in the same order on every render. Until a lead is
  // found there is nothing to open, so no row is drawn.
  if (!leadId) return null
  const deviceId = leadDeviceIdOf(screen)
  // On the same device the name is known from the place. For another device it is looked up in the
  // stored session of the lead, and stays empty if that session is not in the store.
  const deviceName =
    deviceId === place.deviceId ? place.deviceName : (store.getSession(leadId)?.deviceLinkDeviceName ?? '')
  return (
    <ContextSheetRow
      icon={icon}
      label={t('session.collab.openLead')}
      trailing="chevron"
      dismissBeforePress
      onPress={() => open({ deviceId, deviceName, sessionId: leadId })}
      testID="session.menu.teamLead"
    />
  )
}

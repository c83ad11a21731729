import { Users } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { useSessionScreen } from '../session-screen/session-screen-context'
import {
  brumeCollabEntryHint,
  isBrumeCollabEligible,
  readBrumeCollabEntryStatus,
  type TeamEntryStatus,
} from './team-entry'
import { useOpenCollabSession } from './team-sheet'
import { useBrumeWorkerLeadSessionId } from './use-team'

/** To the team that the task leads, or from a worker to its lead. Where there can be no team, the row says why. */
export function TeamMenuRow({ visible }: { visible: boolean }) {
  const { session } = useSessionScreen()
  if (session?.brumeRole === 'worker') return <LeadRow />
  return isBrumeCollabEligible(session) ? <TeamRow visible={visible} /> : null
}

function useRowIcon() {
  const { colors } = useTheme()
  return <Users size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
}

function TeamRow({ visible }: { visible: boolean }) {
  const { t } = useTranslation()
  const { session, sheet, transport } = useSessionScreen()
  const [status, setStatus] = useState<TeamEntryStatus | 'loading'>('loading')
  const icon = useRowIcon()
  const agent = agentKindForSession(session?.agentKind)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what decides stands in these fields of the session
  useEffect(() => {
    if (!visible) return
    let isCurrent = true
    void readBrumeCollabEntryStatus(transport, session, agent).then((found) => isCurrent && setStatus(found))
    return () => {
      isCurrent = false
    }
  }, [visible, transport, agent, session?.brumeRole, session?.workingDir])
  const hint = brumeCollabEntryHint(status)
  return (
    <ContextSheetRow
      icon={icon}
      label={t('session.collab.title')}
      detail={hint ?? undefined}
      trailing="chevron"
      disabled={status !== 'ready'}
      dismissBeforePress
      onPress={() => sheet.set({ kind: 'team' })}
      testID="session.menu.team"
    />
  )
}

function LeadRow() {
  const { t } = useTranslation()
  const { place, transport } = useSessionScreen()
  const { connectionEpoch } = useDeviceConnection(place.deviceId)
  const open = useOpenCollabSession(place.sessionId)
  const icon = useRowIcon()
  const leadId = useBrumeWorkerLeadSessionId({ tamber: transport, workerSessionId: place.sessionId, connectionEpoch })
  if (!leadId) return null
  return (
    <ContextSheetRow
      icon={icon}
      label={t('session.collab.openLead')}
      trailing="chevron"
      dismissBeforePress
      onPress={() => open({ ...place, sessionId: leadId })}
      testID="session.menu.teamLead"
    />
  )
}

/*
 * Draws the mark at the start of a task row, chosen from the session's state. An archived session
 * gets a plain archive glyph and nothing else. Otherwise the lead role comes first, then
 * attachment, then the vendor's icon, and a small pencil can lie on top for an unsent draft. The
 * caller decides whether the session counts as running; that flag sets both the colour and the
 * pulse.
 */
import { Archive, Pencil, RadioTower, UsersRound } from 'lucide-react-native'
import { View } from 'react-native'
import { sessionAgentRunsOnOtherComputer } from '@/models/agents/agent-switch-intent'
import { MobileVendorIcon, SessionStatusPulse } from '@/models/marks/vendor-icon'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import { homeListStyles } from './home-list-styles'

interface StatusMarkProps {
  item: RemoteSessionListItem
  running: boolean
  /** Something is written but not sent. */
  showDraftIndicator?: boolean
}

export function SessionStatusMark({ item: { session }, running, showDraftIndicator = false }: StatusMarkProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(homeListStyles)
  const color = running ? colors.statusAccent : colors.textTertiary
  const icon = { color, strokeWidth: iconStroke.thin }
  // Tested before anything else, so an archived session shows no pulse, accent or pencil, even if
  // running or showDraftIndicator is true.
  if (session.status === 'archived') {
    return (
      <View style={styles.sessionStatusMark}>
        <Archive size={iconSize.lg} strokeWidth={iconStroke.thin} color={colors.textTertiary} />
      </View>
    )
  }
  // Either flag is enough. Comparing with true makes a missing value count as not attached.
  const isAttached = session.attached === true || session.deviceLinkAttached === true
  return (
    <View style={styles.sessionStatusMark}>
      {session.brumeRole === 'lead' ? (
        <SessionStatusPulse running={running}>
          <UsersRound size={iconSize.action} {...icon} />
        </SessionStatusPulse>
      ) : isAttached ? (
        <SessionStatusPulse running={running}>
          <RadioTower size={iconSize.lg} {...icon} />
        </SessionStatusPulse>
      ) : (
        <MobileVendorIcon
          vendor={session.agentKind}
          color={color}
          running={running}
          size={iconSize.lg}
          remote={sessionAgentRunsOnOtherComputer(session)}
        />
      )}
      {showDraftIndicator ? (
        <View style={styles.sessionDraftIndicator}>
          <Pencil size={9} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
        </View>
      ) : null}
    </View>
  )
}

/*
 * Draws the short facts beside a task's title, such as its time, usage and pull request, with dots
 * between them. The display settings name the wanted fields, and the entry component picks from
 * them the variant that subscribes to no more than is needed. All variants end in InfoMetaContent,
 * which merges live figures with those stored on the session and draws the pieces. The time has a
 * component of its own that follows the minute clock.
 */
import { Fragment } from 'react'
import { type StyleProp, type TextStyle, View } from 'react-native'
import { formatRemoteSessionSidebarTime } from '@/labels/tasks/session-times'
import { prStatusVisual } from '@/sessions/conversation-view/pr-status-visual'
import { prNumberLabel } from '@/sessions/pull-requests/pr-status'
import type { HomeSessionPrInfo } from '@/sessions/pull-requests/session-pull-requests'
import { useHomeSessionPr } from '@/sessions/pull-requests/use-home-session-pr'
import { type SessionUsage, useRemoteSessionUsage } from '@/sessions/store/use-session-store'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { buildHomeSessionInfoPieces } from '../../data/preferences/home-filters'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import { useMinuteNow } from '../list/minute-clock'
import { useHomeRowDisplay } from '../list/row-display'

interface MetaProps {
  item: RemoteSessionListItem
  textStyle: StyleProp<TextStyle>
}

/** The facts beside a task's title. A row asks only for what it shows. */
export function HomeSessionInfoMeta(props: MetaProps) {
  // The choice falls between components because hooks cannot be called conditionally inside one.
  // The pull request is tested first, since its variant can fetch usage too; the reverse order
  // would lose it when both are wanted.
  const { taskInfoFields } = useHomeRowDisplay()
  if (taskInfoFields.includes('pr')) return <MetaWithPr {...props} />
  if (taskInfoFields.some((field) => field === 'tokens' || field === 'cost')) return <MetaWithUsage {...props} />
  return <InfoMetaContent {...props} />
}

function MetaWithPr(props: MetaProps) {
  const { taskInfoFields } = useHomeRowDisplay()
  const { session } = props.item
  const showsUsage = taskInfoFields.some((field) => field === 'tokens' || field === 'cost')
  // The hook must run in every render, so the flag tells it whether usage is wanted. With the
  // fields "pr" and "time" it is false, with "pr" and "cost" true.
  const usage = useRemoteSessionUsage(session.id, showsUsage)
  const pr = useHomeSessionPr(session.deviceLinkDeviceId, session.id, true, session.updatedAt)
  return <InfoMetaContent {...props} usage={usage} pr={pr} />
}

function MetaWithUsage(props: MetaProps) {
  return <InfoMetaContent {...props} usage={useRemoteSessionUsage(props.item.session.id)} />
}

interface ContentProps extends MetaProps {
  usage?: SessionUsage
  pr?: HomeSessionPrInfo | null
}

function InfoMetaContent({ item: { session, lastActivityAt }, textStyle, usage = {}, pr }: ContentProps) {
  const { taskInfoFields } = useHomeRowDisplay()
  // Each total falls back by itself to the one stored on the session. Only null or undefined gives
  // way: a live 0 stays 0 even if the session has 5.
  const totals = {
    totalCostUsd: usage.totalCostUsd ?? session.totalCostUsd,
    totalMoney: usage.totalMoney ?? session.totalMoney,
    totalTokenUsage: usage.totalTokenUsage ?? session.totalTokenUsage,
  }
  // A pull request piece without a pull request is removed before drawing, or it would leave a dot
  // with nothing beside it. If it was the sole piece, the list is empty and the whole strip is
  // left out.
  const pieces = buildHomeSessionInfoPieces(totals, taskInfoFields).filter(({ key }) => key !== 'pr' || pr)
  if (pieces.length === 0) return null
  return (
    <View style={row} testID={`home.sessionInfo.${session.id}`}>
      {pieces.map(({ key, text }, at) => (
        <Fragment key={key}>
          {at > 0 ? (
            <Text aria-hidden style={textStyle}>
              ·
            </Text>
          ) : null}
          {key === 'time' ? <SessionRelativeTime lastActivityAt={lastActivityAt} style={textStyle} /> : null}
          {key === 'pr' && pr ? (
            <PullRequest pr={pr} style={textStyle} testID={`home.sessionInfo.pr.${session.id}`} />
          ) : null}
          {text ? (
            <Text numberOfLines={1} style={textStyle}>
              {text}
            </Text>
          ) : null}
        </Fragment>
      ))}
    </View>
  )
}

function PullRequest({ pr, style, testID }: { pr: HomeSessionPrInfo; style: StyleProp<TextStyle>; testID: string }) {
  const { colors } = useTheme()
  // A status that could not be had counts as unknown: the icon is then chosen without one, and the
  // number still appears.
  const status = pr.status?.ok ? pr.status : null
  const { Icon, color } = prStatusVisual(status?.status, colors, status?.conflicts)
  return (
    <View style={row} testID={testID}>
      <Icon size={iconSize.sm} strokeWidth={iconStroke.regular} color={color} />
      <Text style={[style, { fontVariant: ['tabular-nums'] }]}>{prNumberLabel(pr.ref)}</Text>
    </View>
  )
}

/**
 * Kept apart so that the minute clock redraws this text alone, and just in rows that show the
 * time.
 */
export function SessionRelativeTime({
  lastActivityAt,
  style,
}: {
  lastActivityAt: string
  style: StyleProp<TextStyle>
}) {
  return <Text style={style}>{formatRemoteSessionSidebarTime(lastActivityAt, useMinuteNow())}</Text>
}

/**
 * Shared by the whole strip and the pull request within it, each capped at 62% of its own parent.
 * In a title row 300 wide the strip gets at most 186, the rest stays for the title, and what
 * exceeds the cap is cut off.
 */
const row = {
  maxWidth: '62%',
  flexShrink: 0,
  overflow: 'hidden',
  flexDirection: 'row',
  alignItems: 'center',
  gap: spacing.xs,
} as const

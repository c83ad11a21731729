import { ChevronDown, ChevronRight, ChevronUp, CircleAlert, FileText, Megaphone } from 'lucide-react-native'
import { type ReactNode, useEffect, useReducer, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { BotCollaborationMeta, BotDelegationResult } from 'tamber-shared/bot-groups/collaboration-meta'
import { useDeviceLinkOperations, useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readText } from '@/lib/read-record'
import { resolveRemoteText } from '@/resources/remote-text'
import { useRememberedTeammate } from '@/resources/use-remembered-teammate'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import type { BotDirectMessageMeta } from '@/sessions/presentation/messages/bot-direct-message-meta'
import { remotePathVerdictKey, remotePathVerdicts } from '@/sessions/rich-text/links/path-verdicts'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Unfolding } from '@/ui/motion/unfolding'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { Text } from '@/ui/text/text'
import { CompanionTaskCard } from './companion-task-card'
import { RemoteCompanionAvatar } from './remote-companion-avatar'
import { TaskStatusMark } from './task-status-mark'

interface CardProps {
  message: NormalizedMessage
  deviceId: string
  /** How the task ended that it tells of. */
  ended?: BotDelegationResult['status']
  renderMarkdown(text: string): ReactNode
}

/** What a companion did with others, in the conversation with it. */
export function CompanionMessageCard(props: CardProps) {
  return (
    <RowBoundary of={props.message.key}>
      <Content {...props} />
    </RowBoundary>
  )
}

function Content({ message, deviceId, ended, renderMarkdown }: CardProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { companion, source } = message
  const parentSessionId = source.sessionId ?? ''
  if (!companion) return null
  if (!isTask(companion))
    return <CompanionPrivateTrace deviceId={deviceId} meta={companion.meta as BotDirectMessageMeta} />
  const { meta } = companion
  if (meta.role === 'delegation-request') return <CompanionTaskCard {...{ deviceId, parentSessionId, meta, ended }} />
  if (meta.role === 'delegation-result') return <CompanionTaskResultCard {...{ meta, deviceId, renderMarkdown }} />
  return (
    <View style={styles.line} testID="companion.taskMessageTrace">
      <Megaphone size={iconSize.xs} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      <Text style={styles.trace}>{t('devices.companions.messageSent')}</Text>
    </View>
  )
}
type Companion = NonNullable<NormalizedMessage['companion']>
const isTask = (companion: Companion): companion is { kind: 'task'; meta: BotCollaborationMeta } =>
  companion.kind === 'task'

/** One companion wrote to another. */
export function CompanionPrivateTrace({ deviceId, meta }: { deviceId: string; meta: BotDirectMessageMeta }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  const push = useGuardedPush()
  const online = useIsDeviceWithinReach(deviceId)
  const { threadId, viewerBotId, peerBotId, peerBotName, direction } = meta
  const peer = useRememberedTeammate(deviceId, peerBotId)
  const name = resolveRemoteText(peer?.display.title, language) || peerBotName || peerBotId
  const open = () =>
    push({ pathname: '/companions/direct/[threadId]', params: { deviceId, threadId, botId: viewerBotId } })
  return (
    <Touchable hitSlop={6} onPress={open} style={styles.pill} testID="companion.privateTrace">
      {peer ? (
        <RemoteCompanionAvatar framed avatar={peer.display.avatar} {...{ deviceId, name, online }} size={20} />
      ) : null}
      <Text numberOfLines={1} style={styles.pillText}>
        {t(`devices.companions.${direction === 'sent' ? 'sentTo' : 'receivedFrom'}`, { name })}
      </Text>
      <ChevronRight size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
    </Touchable>
  )
}

interface ResultProps {
  meta: BotCollaborationMeta
  deviceId: string
  renderMarkdown(text: string): ReactNode
  /** It hangs under the reply that closes the turn. */
  attached?: boolean
}

/** What came of a task that a companion had handed over. */
export function CompanionTaskResultCard({ meta, deviceId, renderMarkdown, attached = false }: ResultProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const { result, toBotName, fromBotName, objective, childSessionId } = meta
  if (!result) return null
  const { status, text, error, artifacts, workingDir = '' } = result
  const title = result.title || objective
  const Arrow = isOpen ? ChevronUp : ChevronDown
  return (
    <View style={[styles.card, attached && { maxWidth: undefined }]} testID="companion.taskResult">
      <Touchable
        accessibilityState={{ expanded: isOpen }}
        onPress={() => setOpen((before) => !before)}
        style={styles.head}
      >
        <View style={{ flex: 1 }}>
          <View style={styles.line}>
            <TaskStatusMark status={status} />
            <Text numberOfLines={1} style={styles.trace}>
              {`${toBotName || fromBotName} · ${t(`groupChat.task.state.${status}`)}`}
            </Text>
          </View>
          <Text numberOfLines={2} style={styles.title}>
            {title}
          </Text>
        </View>
        <Arrow size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      </Touchable>
      <Unfolding open={isOpen}>
        <View style={styles.content}>
          {text ? renderMarkdown(text) : null}
          {error ? (
            <View style={styles.line}>
              <CircleAlert size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusError} />
              <Text selectable style={styles.error}>
                {error}
              </Text>
            </View>
          ) : null}
          {artifacts.map(({ absolutePath }) => (
            <ResultFileAction
              key={absolutePath}
              label={absolutePath.split(/[\\/]/).at(-1) || absolutePath}
              absPath={absolutePath}
              workdir={workingDir}
              childSessionId={childSessionId ?? ''}
              deviceId={deviceId}
            />
          ))}
        </View>
      </Unfolding>
    </View>
  )
}

interface FileProps {
  label: string
  absPath: string
  workdir: string
  /** The task that made it: through it the computer lets the phone read the file. */
  childSessionId: string
  deviceId: string
}

/** One file of a result: a way to it once the computer has said that it is there. */
export function ResultFileAction({ label, absPath, workdir, childSessionId, deviceId }: FileProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const push = useGuardedPush()
  const { invoke, openLink } = useDeviceLinkOperations()
  const [, refresh] = useReducer((count: number) => count + 1, 0)
  const key = deviceId && childSessionId ? remotePathVerdictKey(deviceId, workdir, absPath) : ''
  const verdict = key ? remotePathVerdicts.peekRemotePathVerdictForRender(key) : undefined
  useEffect(() => remotePathVerdicts.subscribeRemotePathVerdictChange((changed) => changed === key && refresh()), [key])
  useEffect(() => {
    if (!key || verdict !== undefined) return
    const stat = async (path: string) => {
      await openLink(deviceId)
      const answer = asRecord(await invoke(deviceId, 'fs:stat-path', [{ path }]))
      return { kind: readText(answer?.kind) ?? '' }
    }
    void remotePathVerdicts.verifyRemotePathCached(key, absPath, stat)
  }, [key, verdict, absPath, deviceId, invoke, openLink])
  const canOpen = verdict === 'file'
  const icon = <FileText size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  if (!canOpen)
    return (
      <View style={styles.file}>
        {icon}
        <Text numberOfLines={1} selectable style={styles.trace}>
          {label}
        </Text>
      </View>
    )
  const open = () =>
    push({ pathname: '/files/preview/[sessionId]', params: { sessionId: childSessionId, deviceId, absPath } })
  return (
    <Touchable accessibilityRole="link" onPress={open} style={styles.file} testID="companion.taskResult.file">
      {icon}
      <Text numberOfLines={1} style={styles.link}>
        {label}
      </Text>
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    trace: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    pill: {
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      gap: spacing.sm,
      maxWidth: '100%',
      minHeight: 32,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    pillText: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
    card: {
      alignSelf: 'stretch',
      maxWidth: 440,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    head: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 44, padding: spacing.md },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    content: {
      gap: spacing.sm,
      padding: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
    },
    error: { ...textStyles.footnote, flexShrink: 1, color: colors.statusError },
    file: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    link: { ...textStyles.bodySmall, flexShrink: 1, color: colors.textPrimary, textDecorationLine: 'underline' },
  }) as const

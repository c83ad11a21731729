import { View } from 'react-native'
import { TEAMMATE_AVATAR } from '@/chat/teammate-status'
import { RemoteCompanionAvatar } from '@/companions/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import { formatRemoteSessionSidebarTime } from '@/labels/tasks/session-times'
import { momentText, readText, type UnknownRecord } from '@/lib/read-record'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { readWorkingPhase } from '@/sessions/presentation/work/working-phases'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { plainPreview } from '../list/plain-preview'
import { OFFLINE_AVATAR_OPACITY } from './bot-strip-cell'
import { TeammateStatusDot } from './teammate-status-dot'
import { useCompanionGenerationCopy } from './use-companion-generation-copy'
import { type HostConnection, useHostConnection, useTeammateRowStatus } from './use-teammate-status'
import { WorkingStatusText } from './working-status-text'

interface RowProps {
  row: RemoteCollectionRow
  connectionState: HostConnection
  /** Told where two teammates have the same name. */
  device?: string
  onPress(): void
}

/** One teammate with its last words, or with what it does now. */
export function TeammateRow({ row, connectionState, device, onPress }: RowProps) {
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  const { display, ref } = row.item
  const title = resolveRemoteText(display.title, language)
  const connected = useHostConnection(row, connectionState)
  const status = useTeammateRowStatus(row, connected)
  const isFailed = display.status?.tone === 'warning' || display.status?.tone === 'critical'
  const attention = isFailed ? resolveRemoteText(display.status?.label, language) : ''
  const preview =
    plainPreview(resolveRemoteText(display.preview, language)) ||
    resolveRemoteText(display.subtitle, language) ||
    t('devices.companions.startChat')
  const note = connected === false ? t('devices.resources.hostOffline') : ''
  const prefix = status === 'awaiting' ? t('devices.companions.avatarStatus.awaiting') : attention
  const time = formatRemoteSessionSidebarTime(momentText(display.timestamp))
  const shown = [note || prefix, preview].filter(Boolean).join(' · ')
  const isTold = status === 'idle' || status === 'awaiting'
  const statusText = isTold ? '' : t(`devices.companions.avatarStatus.${status}`)
  return (
    <Touchable
      accessibilityLabel={[title, device, statusText, shown, time].filter(Boolean).join(', ')}
      onPress={onPress}
      testID={`teammates.item.${row.host.deviceId}.${ref.id}`}
      style={styles.row}
    >
      <View>
        <View style={connected === false && { opacity: OFFLINE_AVATAR_OPACITY }}>
          <RemoteCompanionAvatar avatar={display.avatar} name={title} size={TEAMMATE_AVATAR.row} />
        </View>
        <TeammateStatusDot status={status} />
      </View>
      <View style={styles.texts}>
        <View style={styles.line}>
          <Text numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          {device ? (
            <Text numberOfLines={1} style={styles.device}>
              {device}
            </Text>
          ) : null}
          <View style={{ flex: 1 }} />
          <Text style={styles.time}>{time}</Text>
        </View>
        {status === 'running' ? (
          <TeammateGenerationLabel row={row} generation={display.generation} />
        ) : (
          <Text numberOfLines={1} style={styles.preview}>
            {shown}
          </Text>
        )}
      </View>
    </Touchable>
  )
}

function TeammateGenerationLabel({ row, generation }: { row: RemoteCollectionRow; generation?: UnknownRecord }) {
  const styles = useThemedStyles(createStyles)
  const turnId = String(generation?.startedAt ?? '')
  const text = useCompanionGenerationCopy({
    ...{ deviceId: row.host.deviceId, botId: row.item.ref.id, turnId },
    phase: readWorkingPhase(readText(generation?.phase)) ?? 'processing',
  })
  return <WorkingStatusText key={turnId} text={text} style={styles.preview} />
}

const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 72, flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    texts: { flex: 1, minWidth: 0 },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.subtitle, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    device: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    time: { ...textStyles.footnote, flexShrink: 0, color: colors.textSecondary },
    preview: { ...textStyles.bodySmall, color: colors.textSecondary },
  }) as const

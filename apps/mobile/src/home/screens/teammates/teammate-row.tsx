/*
 * Turns a teammate's row into the texts of TeammateListRow, once for the eye and once for a screen
 * reader. Normally both get the same line, made of a short note and the last words. While the
 * teammate works, the eye gets a live label in its own component and the screen reader gets the
 * name of the phase.
 */
import { TEAMMATE_AVATAR } from '@/chat/teammate-status'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useCompanionGenerationCopy } from '@/companions/conversation/working/use-companion-generation-copy'
import { WorkingStatusText } from '@/companions/conversation/working/working-status-text'
import { useTranslation } from '@/i18n/use-translation'
import { formatRemoteSessionSidebarTime } from '@/labels/tasks/session-times'
import { momentText, type UnknownRecord } from '@/lib/read-record'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { readWorkingPhase, WORKING_PHASE_KEYS } from '@/sessions/presentation/work/working-phases'
import { useThemedStyles } from '@/theme/theme-provider'
import { plainPreview } from '../list/plain-preview'
import { createPreviewStyle, TeammateListRow } from './teammate-face'
import { type HostConnection, useTeammateState } from './use-teammate-status'

interface RowProps {
  row: RemoteCollectionRow
  connectionState: HostConnection
  /** Told where two teammates have the same name. */
  device?: string
  onPress(): void
}

/** One teammate with its last words, or with what it does now. */
export function TeammateRow({ row, connectionState, device, onPress }: RowProps) {
  const { t, language } = useTranslation()
  const { display, ref } = row.item
  const title = resolveRemoteText(display.title, language)
  const { status, isConnected, isAway, isUnknown } = useTeammateState(row, connectionState)
  // Only these two tones bring the status label into the line; a status with another tone is not
  // mentioned.
  const isFailed = display.status?.tone === 'warning' || display.status?.tone === 'critical'
  const attention = isFailed ? resolveRemoteText(display.status?.label, language) : ''
  // The first text that is not empty wins: last words, then subtitle, then the invitation to start
  // a chat.
  const preview =
    plainPreview(resolveRemoteText(display.preview, language)) ||
    resolveRemoteText(display.subtitle, language) ||
    t('devices.companions.startChat')
  const unknown = isUnknown ? t('devices.resources.connectionUnknown') : ''
  // Being away comes before an unknown connection, and either one takes the place of the prefix
  // below.
  const note = isAway ? t('devices.resources.hostOffline') : unknown
  const prefix = status === 'awaiting' ? t('devices.companions.avatarStatus.awaiting') : attention
  const time = formatRemoteSessionSidebarTime(momentText(display.timestamp))
  // A critical status labelled "Failed" with the preview "Hi" gives "Failed · Hi". If the computer
  // is away, the offline text stands in place of "Failed".
  const shown = [note || prefix, preview].filter(Boolean).join(' · ')
  const isWorking = status === 'running'
  const told = isWorking ? t(WORKING_PHASE_KEYS[phaseOf(display.generation)]) : shown
  // These two add no status text to the label: idle has nothing to report, and the word for
  // awaiting comes from the prefix.
  const isTold = status === 'idle' || status === 'awaiting'
  const statusText = isTold ? '' : t(`devices.companions.avatarStatus.${status}`)
  return (
    <TeammateListRow
      {...{ title, device, time, status, isAway, onPress }}
      label={[title, device, statusText, told, time].filter(Boolean).join(', ')}
      picture={
        <RemoteCompanionAvatar
          framed
          avatar={display.avatar}
          deviceId={row.host.deviceId}
          name={title}
          online={isConnected}
          size={TEAMMATE_AVATAR.row}
        />
      }
      preview={isWorking ? <TeammateGenerationLabel row={row} generation={display.generation} /> : shown}
      testID={`teammates.item.${row.host.deviceId}.${ref.id}`}
    />
  )
}

/**
 * A missing or unreadable phase counts as processing, so there is a key to translate in any case.
 */
const phaseOf = (generation?: UnknownRecord) => readWorkingPhase(generation?.phase) ?? 'processing'

/**
 * A component of its own, so that the hook for the changing copy runs just while the teammate
 * works.
 */
function TeammateGenerationLabel({ row, generation }: { row: RemoteCollectionRow; generation?: UnknownRecord }) {
  const styles = useThemedStyles(createPreviewStyle)
  // The start time tells one turn from the next. As the key below it mounts a new text for each
  // turn, so nothing carries over from the last one.
  const turnId = String(generation?.startedAt ?? '')
  const text = useCompanionGenerationCopy({
    ...{ deviceId: row.host.deviceId, botId: row.item.ref.id, turnId },
    phase: phaseOf(generation),
  })
  return <WorkingStatusText key={turnId} text={text} style={styles.preview} />
}

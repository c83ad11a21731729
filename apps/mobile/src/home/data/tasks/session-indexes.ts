import { i18n } from '@/i18n/i18n'
import { appTexts, type TextSource } from '@/labels/presentation-text'
import { sessionRowMessagePreview } from '@/labels/tasks/session-previews'
import { relativeTimeChangesAt } from '@/labels/tasks/session-times'
import type { SessionScheduleIndex, SessionScheduleInfo } from '@/resources/schedules/session-schedule-index'
import type { SessionLiveActivity } from '@/sessions/store/activity/live-activities'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { type RemoteSessionListItem, sessionScheduleInfo, toRemoteSessionListItem } from './session-list-item'

/** What is known of sessions beside their records, each by session id. */
export interface SessionIndexes {
  pendingInteractionIndex?: ReadonlyMap<string, number>
  liveActivityIndex?: ReadonlyMap<string, SessionLiveActivity>
  messagePreviewIndex?: ReadonlyMap<string, string>
  scheduleIndex?: SessionScheduleIndex
  /** The title of a session that has none yet. */
  unnamedLabel?: string
  localizer?: TextSource
}

interface KnownItem {
  pending: number
  preview: string | undefined
  activity: SessionLiveActivity | null
  schedule: SessionScheduleInfo | undefined
  unnamedLabel: string | undefined
  localizer: TextSource
  language: string
  /** Until then its ages read the same. */
  validUntil: number
  item: RemoteSessionListItem
}
const knownItems = new WeakMap<RemoteSession, KnownItem>()

/** The session's row; the very same one until something that it shows has changed. */
export function indexedSessionListItem(
  session: RemoteSession,
  now: number,
  indexes: SessionIndexes,
): RemoteSessionListItem {
  const { id } = session
  const { localizer = appTexts, scheduleIndex, unnamedLabel } = indexes
  const { language } = i18n
  const pending = indexes.pendingInteractionIndex?.get(id) ?? 0
  const preview = indexes.messagePreviewIndex?.get(id)
  const activity = indexes.liveActivityIndex?.get(id) ?? null
  const schedule = scheduleIndex?.get(id)
  const known = knownItems.get(session)
  // Compared one by one: this runs for every task of every computer with each push.
  const isSame =
    known !== undefined &&
    now < known.validUntil &&
    known.pending === pending &&
    known.preview === preview &&
    known.activity === activity &&
    known.schedule === schedule &&
    known.unnamedLabel === unnamedLabel &&
    known.localizer === localizer &&
    known.language === language
  if (isSame) return known.item
  const shownPreview = preview ?? sessionRowMessagePreview(session)
  const item = toRemoteSessionListItem(
    session,
    now,
    scheduleIndex,
    pending,
    shownPreview,
    activity,
    unnamedLabel,
    localizer,
  )
  const validUntil = relativeTimeChangesAt(item.lastActivityAt, now)
  const shown = { pending, preview, activity, schedule, unnamedLabel, localizer, language }
  knownItems.set(session, { ...shown, validUntil, item })
  return item
}

/** The words by which waiting sessions are found, in the languages of the lists. */
const WAITING_WORDS = '等待处理 waiting attention pending'

/** Everything by which a session can be found, in lower case. */
export function sessionSearchText(session: RemoteSession, title: string, more: unknown[], indexes: SessionIndexes) {
  const { id, workingDir, model, agentKind, status, worktreePath } = session
  const words = [
    ...[title, workingDir, model, agentKind, status, worktreePath, ...more],
    sessionScheduleInfo(session, indexes.scheduleIndex)?.scheduleName,
    (indexes.pendingInteractionIndex?.get(id) ?? 0) > 0 && WAITING_WORDS,
    sessionRowMessagePreview(session),
    indexes.messagePreviewIndex?.get(id),
    indexes.liveActivityIndex?.get(id)?.compactDetail,
  ]
  return words.filter(Boolean).join(' ').toLowerCase()
}

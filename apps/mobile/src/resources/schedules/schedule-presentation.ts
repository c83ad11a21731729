/*
 * Turns stored automation and run records into the text a phone screen shows: status labels,
 * durations, timestamps, a summary row for a run, and the question asked before a pause. Text goes
 * through textsOf, which joins a key suffix to a shared prefix and hands presentationText a
 * Chinese fallback. summarizeRun is the centre: it draws on the duration, timestamp and detail
 * helpers and decides which actions get a label. Nothing is kept between calls; the current time
 * comes in as a parameter, so one list can be summarized against a single moment.
 */
import {
  joinParts,
  presentationDate,
  presentationText,
  presentationTime,
  type TextSource,
} from '@/labels/presentation-text'
import { readText } from '@/lib/read-record'
import type { ScheduleRecord, ScheduleRunRecord, ScheduleRunStatus, ScheduleStatus } from './schedule-records'
import { toMillis } from './schedule-records'
import { isUnreadRunAt } from './schedule-runs'

/**
 * Runs whose id starts with this get no restart, delete or mark-read label; opening their session
 * stays possible.
 */
const LEGACY_RUN = 'legacy-session:'
/**
 * Counts the three dots too, so a shortened result is exactly this long.
 */
const DETAIL_MAX = 120
/**
 * Fallback wording by status. The Record type makes a newly added status a type error here until
 * it has a label.
 */
const SCHEDULE_STATUS: Record<ScheduleStatus, string> = { active: '运行中', paused: '已暂停', expired: '已完成' }
const RUN_STATUS: Record<ScheduleRunStatus, string> = {
  ...{
    running: '执行中',
    success: '成功',
    failed: '失败',
    aborted: '已中止',
    interrupted: '被中断',
    skipped: '已跳过',
  },
}

/**
 * Binds the localizer once, so callers pass just the end of the key: 'run.open' is looked up as
 * 'devices.automations.presentation.run.open'.
 */
const textsOf =
  (localizer: TextSource | undefined) =>
  (key: string, fallback: string, values?: Record<string, unknown>): string =>
    presentationText(localizer, `devices.automations.presentation.${key}`, fallback, values)

export const scheduleStatusLabel = (status: ScheduleStatus, localizer?: TextSource): string =>
  textsOf(localizer)(`schedule.status.${status}`, SCHEDULE_STATUS[status])
export const runStatusLabel = (status: ScheduleRunStatus, localizer?: TextSource): string =>
  textsOf(localizer)(`run.status.${status}`, RUN_STATUS[status])

/**
 * Picks the unit by size: 850 gives "850 ms", 1_234 gives "1.2 秒", 125_000 gives "2 分 5 秒". A
 * negative duration, as when two clocks disagree, counts as 0. There is no hour step, so 3_600_000
 * reads as 60 minutes.
 */
export function formatRunDuration(duration: number, localizer?: TextSource): string {
  const text = textsOf(localizer)
  const ms = Math.max(0, duration)
  if (ms < 1_000) return `${Math.round(ms)} ms`
  if (ms < 60_000) {
    // Rounds to tenths of a second: 12_340 becomes 123, then "12.3". toFixed keeps the decimal on
    // whole seconds, so 12_000 gives "12.0".
    const count = (Math.round(ms / 100) / 10).toFixed(1)
    return text('duration.seconds', `${count} 秒`, { count })
  }
  const minutes = Math.floor(ms / 60_000)
  // Leftover milliseconds are cut off, not rounded, so 120_900 has 0 seconds and takes the
  // minutes-only text below.
  const seconds = Math.floor((ms % 60_000) / 1_000)
  return seconds > 0
    ? text('duration.minutesSeconds', `${minutes} 分 ${seconds} 秒`, { minutes, seconds })
    : text('duration.minutes', `${minutes} 分钟`, { count: minutes })
}

/**
 * With a localizer, date and time follow its format; without one the result is month-day and
 * hour:minute in the device's own time zone, such as "03-05 09:07".
 */
function formatTimestamp(value: unknown, localizer?: TextSource): string {
  const time = toMillis(value)
  // toMillis gives 0 for a time it cannot read, which would otherwise be shown as a date in 1970.
  if (time === 0) return textsOf(localizer)('run.unknownTime', '未知时间')
  const date = new Date(time)
  if (localizer) return `${presentationDate(localizer, date)} ${presentationTime(localizer, date)}`
  const two = (number: number) => String(number).padStart(2, '0')
  return `${two(date.getMonth() + 1)}-${two(date.getDate())} ${two(date.getHours())}:${two(date.getMinutes())}`
}

/** What one row says of a run, and what can be done with it: a label for each action that is offered. */
export interface ScheduleRunSummary {
  status: ScheduleRunStatus
  title: string
  subtitle: string
  /**
   * The error text if there is one, else the shortened result, else null.
   */
  detail: string | null
  meta: string
  unread: boolean
  openSessionLabel: string | null
  restartLabel: string | null
  deleteLabel: string | null
  markReadLabel: string | null
}

/**
 * Derives the whole row from one run. Session, legacy prefix and status together decide the
 * actions: a null label means the action is not offered, so a change to these conditions changes
 * what the user can do.
 */
export function summarizeRun(run: ScheduleRunRecord, now = Date.now(), localizer?: TextSource): ScheduleRunSummary {
  const text = textsOf(localizer)
  const { status, id } = run
  // A blank or unreadable session id becomes '', which the tests below treat as no session.
  const sessionId = readText(run.sessionId)?.trim() ?? ''
  const shortId = sessionId.slice(0, 8)
  const isLegacy = id.startsWith(LEGACY_RUN)
  const unread = isUnreadRunAt(run, now)
  // A rerun is offered just for a run that was interrupted or aborted before it got a session.
  // Once a session exists, the open label takes its place.
  const canRestart = !isLegacy && !sessionId && (status === 'interrupted' || status === 'aborted')
  const sessionText = sessionId
    ? text('run.session', `任务 ${shortId}`, { id: shortId })
    : canRestart
      ? text('run.canRestart', '可重新执行')
      : text('run.noSession', '未创建任务')
  // The finish time joins in only when set, so a run still going shows its start alone and a
  // finished one shows "start - finish".
  const subtitle = [run.firedAt, ...(run.finishedAt ? [run.finishedAt] : [])]
  return {
    ...{ status, unread, title: runStatusLabel(status, localizer) },
    subtitle: subtitle.map((time) => formatTimestamp(time, localizer)).join(' - '),
    detail: detailOf(run),
    meta: joinParts([timingOf(run, now, localizer), sessionText]),
    openSessionLabel: sessionId ? text('run.open', '打开') : null,
    restartLabel: canRestart ? text('run.restart', '重跑') : null,
    deleteLabel: !isLegacy && status !== 'running' ? text('run.delete', '删除') : null,
    markReadLabel: !isLegacy && unread ? text('run.markRead', '已读') : null,
  }
}

/**
 * An error wins over a result whatever the run's status, and is returned at full length. The
 * result is flattened to one line first, so the length limit applies to what is really shown.
 */
function detailOf(run: ScheduleRunRecord): string | null {
  const error = readText(run.errorMsg)?.trim()
  if (error) return error
  const result = readText(run.resultText)?.replace(/\s+/g, ' ').trim()
  if (!result) return null
  // A result of 200 characters keeps its first 117 and gains "...", 120 in all.
  return result.length > DETAIL_MAX ? `${result.slice(0, DETAIL_MAX - 3)}...` : result
}

/**
 * Uses now just for a run in progress; a finished run is measured between its two stored times.
 */
function timingOf(run: ScheduleRunRecord, now: number, localizer?: TextSource): string {
  const text = textsOf(localizer)
  const firedAt = toMillis(run.firedAt)
  const finishedAt = toMillis(run.finishedAt)
  const unknown = () => text('run.durationUnknown', '耗时未知')
  if (run.status === 'running') {
    // Without a start there is nothing to measure from, so the status label stands in for the
    // elapsed time.
    if (firedAt === 0) return runStatusLabel('running', localizer)
    const duration = formatRunDuration(now - firedAt, localizer)
    return text('run.runningFor', `已运行 ${duration}`, { duration })
  }
  // Both ends are needed: with one of them 0, the difference would be a span counted from 1970.
  if (firedAt === 0 || finishedAt === 0) return unknown()
  const duration = formatRunDuration(finishedAt - firedAt, localizer)
  return text('run.duration', `耗时 ${duration}`, { duration })
}

/** A whole number of runs, whatever the computer sent. */
export function normalizeScheduleInflightCount(value: unknown): number {
  // Fractions are cut, so "3.7" gives 3. Text that is no number, infinity and negative values end
  // up as 0.
  const count = typeof value === 'string' && value.trim() === '' ? 0 : Math.trunc(Number(value))
  return Number.isFinite(count) ? Math.max(0, count) : 0
}

/** What to ask before an automation stops in the middle of its work; null when it rests. */
export function buildSchedulePauseConfirmation(
  schedule: Pick<ScheduleRecord, 'id' | 'name'>,
  inflight: unknown,
  localizer?: TextSource,
): { title: string; detail: string; preview: string } | null {
  const text = textsOf(localizer)
  const count = normalizeScheduleInflightCount(inflight)
  const name = schedule.name || schedule.id
  // Null tells the caller there is nothing to confirm. An unreadable count also arrives here as 0.
  if (count === 0) return null
  const detail = `这条自动化当前有 ${count} 次执行正在进行。暂停会立即阻止后续触发,并停止这些正在进行的执行。`
  return {
    title: text('pause.title', `暂停 ${name}`, { name }),
    detail: text('pause.detail', detail, { count }),
    preview: text('pause.preview', `正在执行: ${count} 次`, { count }),
  }
}

import { presentationText, type TextSource } from '@/labels/presentation-text'
import { readName } from '@/lib/read-record'
import { normalizeScheduleInflightCount } from './schedule-presentation'
import { type ScheduleRecord, type ScheduleRunRecord, toMillis } from './schedule-records'

/** The most runs that one preview reads. */
export const DELETE_PREVIEW_RUN_LIMIT = 10_000

export interface ScheduleDeletePreview {
  sessionIds: string[]
  sessionCount: number
  inflightCount: number
}
interface DeletePreviewSource {
  runs: readonly ScheduleRunRecord[]
  inflight?: unknown
  furtherSessionIds?: readonly string[]
  excludedSessionId?: string
  /** 0 when nobody knows. */
  createdAt: (sessionId: string) => number
}

/** Tasks that an automation made. One that was there before its first run is the user's own: it was only used. */
export function buildScheduleDeletePreview(source: DeletePreviewSource): ScheduleDeletePreview {
  const { runs, inflight = 0, furtherSessionIds = [], excludedSessionId, createdAt } = source
  const firstRun = new Map<string, number>(furtherSessionIds.map((id) => [id, Number.POSITIVE_INFINITY]))
  for (const run of runs) {
    const sessionId = readName(run.sessionId)
    const firedAt = toMillis(run.firedAt) || Number.POSITIVE_INFINITY
    if (sessionId) firstRun.set(sessionId, Math.min(firedAt, firstRun.get(sessionId) ?? firedAt))
  }
  const isGenerated = ([id, firedAt]: [string, number]) => {
    const created = createdAt(id)
    return id !== '' && id !== excludedSessionId && (created === 0 || firedAt === Infinity || created >= firedAt)
  }
  const sessionIds = [...firstRun].filter(isGenerated).map(([id]) => id)
  return { sessionIds, sessionCount: sessionIds.length, inflightCount: normalizeScheduleInflightCount(inflight) }
}

/** What becomes of each generated task; null changes nothing. */
export function buildGeneratedSessionDispositionPatch(fate: 'keep' | 'archive' | 'delete') {
  if (fate === 'keep') return null
  return fate === 'archive' ? { status: 'archived', pinnedAt: null } : { status: 'deleted' }
}

/** It stands in a project's own configuration, where the computer has to take it out. */
export const isProjectAutomationSchedule = ({ source, workingDir, projectConfigId }: ScheduleRecord): boolean =>
  source === 'project' && !!workingDir && !!projectConfigId

export function describeScheduleDeletePreview(
  { sessionCount, inflightCount }: ScheduleDeletePreview,
  localizer?: TextSource,
): string {
  const text = (key: string, fallback: string, values?: Record<string, unknown>) =>
    presentationText(localizer, `devices.automations.presentation.delete.${key}`, fallback, values)
  const sessions =
    sessionCount === 0
      ? text('noSessions', '没有找到由它生成的任务')
      : text('sessions', `找到 ${sessionCount} 个由它生成的任务`, { count: sessionCount })
  if (inflightCount === 0) return sessions
  const fallback = `${sessions}，还有 ${inflightCount} 次执行正在进行`
  return text('withInflight', fallback, { count: inflightCount, sessions })
}

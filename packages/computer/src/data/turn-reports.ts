import type { NotifyPayload } from 'tamber-shared/envelope'
import { NOTIFY_TITLE_MAX_LENGTH } from 'tamber-shared/protocol'
import type { Activity } from './activities.ts'

const CATEGORIES: Partial<Record<Activity['phase'], string>> = {
  'needs-interaction': 'session-needs-reply',
  completed: 'session-done',
  error: 'session-error',
}

/** What the owner is told who looks elsewhere; null for what is no news. A later one of the task takes its place. */
export function turnReport(
  session: { id: string; title?: unknown } | null,
  phase: Activity['phase'],
  deviceId: string,
): NotifyPayload | null {
  const category = CATEGORIES[phase]
  if (!session || !category) return null
  return {
    category,
    title: String(session.title ?? '').slice(0, NOTIFY_TITLE_MAX_LENGTH),
    deepLink: `/sessions/${encodeURIComponent(session.id)}?deviceId=${encodeURIComponent(deviceId)}`,
    collapseId: session.id.slice(0, 64),
  }
}

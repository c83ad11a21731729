/*
 * Keeps the newest content of each plan by session and lays it over the `tool_use` rows that show
 * it. One plan object is filed under a `tool:` name and, once a persist id is known, under a
 * `persist:` name as well, so a row finds it by whichever id it carries. Rows are copied rather
 * than changed, and a row without a live plan comes back as the same object.
 */
import { asRecord, readName } from '@/lib/read-record'
import type { RemoteMessage } from '../messages/message-identity'

interface LivePlan {
  content: unknown
  toolUseId: string
  persistId?: string
}

/** Plans that an agent changes while it works: newer than the rows that the host has pushed of them. */
export class LivePlans {
  private readonly plans = new Map<string, Map<string, LivePlan>>()

  rememberLivePlanContent(sessionId: string, toolUseId: string, content: unknown, persistId?: string | null): void {
    const plans = this.plans.get(sessionId) ?? new Map<string, LivePlan>()
    // An update that brings no persist id takes over the one heard earlier; otherwise the
    // `persist:` name would go on leading to the older content.
    const known = persistId ?? plans.get(`tool:${toolUseId}`)?.persistId
    const plan: LivePlan = { content, toolUseId, ...(known && { persistId: known }) }
    plans.set(`tool:${toolUseId}`, plan)
    if (known) plans.set(`persist:${known}`, plan)
    this.plans.set(sessionId, plans)
  }

  /** The row with its plan as it stands now. */
  overlayLivePlanSnapshot(sessionId: string, row: RemoteMessage): RemoteMessage {
    const plans = this.plans.get(sessionId)
    if (!plans || row.role !== 'tool_use') return row
    const names = [
      row.id && `persist:${row.id}`,
      row.clientId && `persist:${row.clientId}`,
      row.toolUseId && `tool:${row.toolUseId}`,
      `tool:${readName(asRecord(row.content)?.toolUseId)}`,
    ]
    // The first name that hits wins, so a row's own ids go before its tool ids.
    const plan = names.map((name) => plans.get(name || '')).find(Boolean)
    return plan ? { ...row, content: plan.content, toolUseId: plan.toolUseId } : row
  }

  forget(sessionId: string): boolean {
    return this.plans.delete(sessionId)
  }
  clear(): void {
    this.plans.clear()
  }
}

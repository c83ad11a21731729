import { sameElementRefs, shallowRecordEqual } from '../record-equality'
import { type RemoteSession, USAGE_FIELDS } from '../remote-session'

/** The visible sessions without their totals, so that the home list stays as it is while figures run. */
export class HomeSessions {
  private projections = new Map<string, { source: RemoteSession; projected: RemoteSession }>()
  private rows: readonly RemoteSession[] = []

  get = (): readonly RemoteSession[] => this.rows

  /** True when the list is another one than before. */
  reconcile(visible: readonly RemoteSession[]): boolean {
    const next: typeof this.projections = new Map()
    for (const source of visible) {
      const held = this.projections.get(source.id)
      next.set(source.id, held?.source === source ? held : { source, projected: project(source, held?.projected) })
    }
    this.projections = next
    const rows = [...next.values()].map(({ projected }) => projected)
    if (sameElementRefs(rows, this.rows)) return false
    this.rows = rows
    return true
  }
}

function project(source: RemoteSession, held: RemoteSession | undefined): RemoteSession {
  const row = { ...source }
  for (const field of USAGE_FIELDS) delete row[field]
  return held && shallowRecordEqual(held, row) ? held : row
}

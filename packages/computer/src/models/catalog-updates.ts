import { BUNDLED_CATALOG } from 'model-providers/catalog/built-in-catalog'
import { type CatalogLoadOptions, loadCatalogWithSource } from 'model-providers/catalog/load-catalog'
import type { ModelAccessCatalog } from 'model-providers/catalog-record'
import type { HostStore } from '../data/store.ts'
import type { HostModelService } from '../types.ts'

const KEPT = 'model catalogue'

/** The catalogue of models: the newest good one that was ever fetched, over the one that every computer carries. */
export class CatalogUpdates {
  current: ModelAccessCatalog = BUNDLED_CATALOG
  private readonly store: HostStore
  private readonly service: HostModelService | undefined
  private readonly ended: AbortSignal
  private readonly complaints = new Set<string>()

  constructor(store: HostStore, service: HostModelService | undefined, ended: AbortSignal) {
    this.ended = ended
    this.store = store
    this.service = service
  }

  /** What was kept is there at once, without a network. */
  recall(): Promise<void> {
    return this.load({})
  }

  /** Whatever goes wrong, the present catalogue stays. */
  refresh(): Promise<void> {
    const { service } = this
    return service ? this.load({ baseUrl: service.origin, fallbackBaseUrl: service.origin }) : Promise.resolve()
  }

  private async load(addresses: CatalogLoadOptions): Promise<void> {
    const kept = this.store.value<string | null>(KEPT, null)
    const { service } = this
    const { catalog, source, accepted } = await loadCatalogWithSource(
      { ...addresses, log: (level, message, data) => level === 'warn' && this.complain(message, data) },
      {
        fetch: (url, { signal }) => fetch(url, { signal: AbortSignal.any([signal, this.ended]) }),
        home: service?.origin ?? '',
        ...(kept !== null && { kept }),
        ...(service?.patienceMs !== undefined && { budgetMs: service.patienceMs }),
      },
    )
    if (this.ended.aborted) return
    this.current = catalog
    if (accepted !== undefined) this.complaints.clear()
    if (accepted !== undefined && accepted !== kept) this.store.setValue(KEPT, accepted)
    // What no longer passes its check would be refused at every start.
    else if (kept !== null && source === 'built-in') this.store.setValue(KEPT, null)
  }

  /** A fault is named once, however often and from wherever the same catalogue comes. */
  private complain(message: string, { reason = '' }: { reason?: string }): void {
    if (this.complaints.has(reason)) return
    this.complaints.add(reason)
    this.service?.log(reason ? `${message}: ${reason}` : message)
  }
}

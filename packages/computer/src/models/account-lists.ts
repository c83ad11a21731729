/*
 * Asks the model service for three lists at once: the gateway's models, the organisation's
 * providers and the credentials for them. The gateway's answer goes into the store as it came and
 * is parsed again at each read, while the other two live in fields and are empty until a refresh
 * succeeds. Reading is synchronous and uses what is at hand; only refresh touches the network.
 */
import { readTextUpTo } from 'model-providers/catalog/limited-answers'
import type { CatalogModel, CatalogProvider } from 'model-providers/catalog-record'
import { accessModels, organizationProvider } from 'model-providers/own-providers/access-models'
import { type ModelAccessList, parseListModelsResponse } from 'model-providers/own-providers/model-access-list'
import {
  BYOK_CREDENTIALS_PATH,
  BYOK_PROVIDERS_PATH,
  type ByokCredential,
  type ByokProvider,
  parseByokCredentialsResponse,
  parseByokProvidersResponse,
} from 'model-providers/own-providers/organization-keys'
import type { Checked } from 'model-providers/registry/registry-check'
import type { ModelRegistry } from 'model-providers/registry/registry-record'
import { MODEL_ACCESS_MODELS_PATH } from 'model-providers/vocabulary'
import type { HostStore } from '../data/store.ts'
import type { HostModelService } from '../types.ts'

/**
 * Key in the store: under another text, the list that is already kept would no longer be found.
 */
const GATEWAY_MODELS = 'models of the gateway'
const PATIENCE_MS = 15_000
const LARGEST_LIST_BYTES = 16 * 1_048_576

/** What the account may use: the gateway's models, and those that its organisation pays for. */
export class AccountLists {
  private readonly store: HostStore
  private readonly service: HostModelService | undefined
  private readonly ended: AbortSignal
  private organization: ByokProvider[] = []
  /** In memory only: no key is ever written down, or leaves this class. */
  private credentials: ByokCredential[] = []

  constructor(store: HostStore, service: HostModelService | undefined, ended: AbortSignal) {
    this.ended = ended
    this.store = store
    this.service = service
  }

  /** Null while nobody has said which models the account may use there. */
  gatewayModels(registry: ModelRegistry | undefined): Record<string, CatalogModel[]> | null {
    // A kept body that no longer passes the parser counts as nothing known: null, not an empty
    // record.
    const kept = this.store.value<unknown>(GATEWAY_MODELS, null)
    const list = kept === null ? null : parseListModelsResponse(kept)
    return list?.ok ? accessModels('zq', list.value.models, registry) : null
  }

  /** An organisation's provider is connected only as long as its key is good. */
  organizationProviders(registry: ModelRegistry | undefined): { provider: CatalogProvider; isConnected: boolean }[] {
    // One credential must match in all three: a provider at revision 3 whose ready credential is
    // for revision 2 stays in the list, but not connected.
    return this.organization.map((provider) => ({
      provider: organizationProvider(provider, registry),
      isConnected: this.credentials.some(
        ({ providerId, connectionRevision, status }) =>
          providerId === provider.id && connectionRevision === provider.connectionRevision && status === 'ready',
      ),
    }))
  }

  async refresh(): Promise<void> {
    // A failed request becomes null in ask instead of a rejection, so the other two lists are
    // still taken over.
    const [models, providers, credentials] = await Promise.all([
      this.ask(MODEL_ACCESS_MODELS_PATH, (body): Checked<{ list: ModelAccessList; body: unknown }> => {
        const list = parseListModelsResponse(body)
        return list.ok ? { ok: true, value: { list: list.value, body } } : list
      }),
      this.ask(BYOK_PROVIDERS_PATH, parseByokProvidersResponse),
      this.ask(BYOK_CREDENTIALS_PATH, parseByokCredentialsResponse),
    ])
    // The signal may have fired while the answers were read; from then on neither store nor fields
    // may change.
    if (this.ended.aborted) return
    if (models) this.store.setValue(GATEWAY_MODELS, models.body)
    if (providers) this.organization = providers.providers
    if (credentials) this.credentials = credentials.credentials
  }

  /** Null when there is no good answer: what was known stays. */
  private async ask<T>(path: string, check: (body: unknown) => Checked<T>): Promise<T | null> {
    const { service } = this
    if (!service) return null
    try {
      // A redirect makes the fetch reject. The signal covers the reading of the body too, so a
      // server that stalls halfway is cut off as well.
      const response = await fetch(service.origin + path, {
        headers: { authorization: service.authorization },
        redirect: 'error',
        signal: AbortSignal.any([AbortSignal.timeout(service.patienceMs ?? PATIENCE_MS), this.ended]),
      })
      if (!response.ok) return null
      const checked = check(JSON.parse(await readTextUpTo(response, LARGEST_LIST_BYTES)))
      if (checked.ok) return checked.value
      // Only a body that fails its check is logged; a bad status, a timeout or broken JSON ends
      // silently in null.
      service.log(`${path.split('?')[0]} was refused: ${checked.error}`)
    } catch {
      // Away, too slow, or no JSON.
    }
    return null
  }
}

/*
 * These routes change the models on offer while the sandbox runs, and they pass through
 * `forRunnerOnly` before they are handed out. Handlers that touch the catalogue, keys or shares
 * call `refreshModels` last, so the refresh meets the new state. The model server lives in one
 * closure variable that its start and stop routes share with the returned `close`.
 */
import { CATALOG_TROUBLES, type ModelService } from '../cloud/model-service.ts'
import type { ProviderShares } from '../cloud/sharing/provider-shares.ts'
import type { Computers } from '../computers.ts'
import { type ServedModel, startModelServer } from '../model-server.ts'
import { invalidParams } from '../server/reply.ts'
import { type Routes, textField } from '../server/router.ts'
import { forRunnerOnly } from './control-routes.ts'

/** What becomes of the catalogue, of an organisation's keys and of a model server under somebody's desk. */
export function createModelControl(
  models: ModelService,
  providerShares: Pick<ProviderShares, 'pause'>,
  computers: Pick<Computers, 'refreshModels'>,
) {
  let server: Awaited<ReturnType<typeof startModelServer>> | null = null
  // Can be called when no server runs. The variable is cleared only once closing has succeeded, so
  // a failed close keeps the reference.
  const close = async () => {
    await server?.close()
    server = null
  }
  const routes: Routes = {
    'POST /__sandbox/models/publish': ({ body }) => {
      models.publish({ id: textField(body, 'id'), name: textField(body, 'name') })
      computers.refreshModels()
    },
    'POST /__sandbox/models/trouble': ({ body }) => {
      // Looking the value up in the list rejects unknown names and narrows the type as well.
      const trouble = CATALOG_TROUBLES.find((known) => known === body.trouble)
      if (!trouble) throw invalidParams(`"trouble" must be one of ${CATALOG_TROUBLES.join(', ')}`)
      models.setTrouble(trouble)
      computers.refreshModels()
    },
    'POST /__sandbox/models/revoke-keys': ({ body }) => {
      models.revokeKeys(textField(body, 'organisation'))
      computers.refreshModels()
    },
    'POST /__sandbox/models/pause-shares': ({ body }) => {
      // Only a literal `true` pauses; "true", 1 or a missing field count as false.
      providerShares.pause(textField(body, 'accountId'), body.isPaused === true)
      computers.refreshModels()
    },
    'POST /__sandbox/models/server': async ({ body }) => {
      // The old server must go first, because the assignment below replaces the only reference to
      // it.
      await close()
      server = await startModelServer(Array.isArray(body.models) ? (body.models as ServedModel[]) : [])
      return { address: server.address }
    },
    'POST /__sandbox/models/server/stop': close,
  }
  return { routes: forRunnerOnly(routes), close }
}

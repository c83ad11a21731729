/*
 * Serves the manifest of the collections and the requests to list, get and invoke within them.
 * Each request is parsed, its collection is found by id, and that collection's own function does
 * the work. A collection may lack any of these functions, and asking for one it lacks is refused
 * as an unknown id.
 */
import {
  parseRemoteActionInvokeRequest,
  parseRemoteCollectionListRequest,
  parseRemoteResourceGetRequest,
  parseRemoteResourceManifestRequest,
  REMOTE_RESOURCE_GET_CHANNEL,
  REMOTE_RESOURCE_INVOKE_CHANNEL,
  REMOTE_RESOURCE_LIST_CHANNEL,
  REMOTE_RESOURCE_LIST_LIMIT,
  REMOTE_RESOURCE_MANIFEST_CHANNEL,
} from 'tamber-shared/remote-resource-requests'
import { COLLECTIONS } from '../collections/all.ts'
import type { Collection } from '../collections/collection.ts'
import { invalidRequest, unknownId } from '../refusal.ts'
import { type ChannelGroup, serve } from './channel.ts'

const PROTOCOL = { protocolVersion: 1 }

/** A request that breaks a rule of the protocol is refused, as any computer would. */
function checked<Request>(parse: (value: unknown) => Request | null, value: unknown): Request {
  // Parsers signal a broken request with null, which becomes a refusal here, so handlers work only
  // with parsed requests.
  const request = parse(value)
  if (!request) throw invalidRequest('This is no request for a resource')
  return request
}

/** What the computer offers beside its tasks. */
export const resourceChannels: ChannelGroup = (desktop) => {
  // Built once per desktop, so requests share the same instances.
  const collections = COLLECTIONS.map((create) => create(desktop))
  const find = (id: string): Collection => {
    const found = collections.find((collection) => collection.id === id)
    if (!found) throw unknownId('collection')
    return found
  }
  return [
    serve(REMOTE_RESOURCE_MANIFEST_CHANNEL, ([value]) => {
      checked(parseRemoteResourceManifestRequest, value)
      // A collection without info is left out of the manifest, yet `find` still reaches it by id.
      return { ...PROTOCOL, collections: collections.flatMap(({ info }) => info?.() ?? []) }
    }),
    serve(REMOTE_RESOURCE_LIST_CHANNEL, ([value]) => {
      const request = checked(parseRemoteCollectionListRequest, value)
      const { collectionId, limit = REMOTE_RESOURCE_LIST_LIMIT, query = '' } = request
      const { list } = find(collectionId)
      if (!list) throw unknownId('collection')
      // Searches the JSON text of what is displayed, so field names match too. An empty query fits
      // everything.
      const fits = (display: unknown) => JSON.stringify(display).toLowerCase().includes(query.toLowerCase())
      const items = list().filter((item) => fits(item.display))
      // The limit counts items that fit, as it is applied after the filter.
      return { collectionId, items: items.slice(0, limit) }
    }),
    serve(REMOTE_RESOURCE_GET_CHANNEL, ([value]) => {
      const request = checked(parseRemoteResourceGetRequest, value)
      const { get } = find(request.ref.collectionId)
      if (!get) throw unknownId('resource')
      return get(request.ref, request)
    }),
    serve(REMOTE_RESOURCE_INVOKE_CHANNEL, ([value]) => {
      const request = checked(parseRemoteActionInvokeRequest, value)
      const { invoke } = find(request.collectionId)
      if (!invoke) throw unknownId('action')
      return invoke(request)
    }),
  ]
}

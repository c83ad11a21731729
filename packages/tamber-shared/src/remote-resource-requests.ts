/*
 * Checks requests for a computer's collections and notices of their changes, and returns an object
 * of the known members or null. The parsers read member by member, with null for a wrong one and
 * undefined for an optional one that is missing; gather then turns these marks into one result.
 * The descriptor and reference parsers are also used inside the larger ones, so a fault deep in a
 * request makes the whole request null.
 */
import { asRecord, readInteger, readList, readName, type UnknownRecord } from './read-record.ts'

/** What phones ask of a computer's collections, and what it tells of them: both sides check it by the same rules. */
export const REMOTE_RESOURCE_PROTOCOL_VERSION = 1
export const REMOTE_RESOURCE_MANIFEST_CHANNEL = 'tamber:remote-resources:manifest'
export const REMOTE_RESOURCE_LIST_CHANNEL = 'tamber:remote-resources:list'
export const REMOTE_RESOURCE_GET_CHANNEL = 'tamber:remote-resources:get'
export const REMOTE_RESOURCE_INVOKE_CHANNEL = 'tamber:remote-resources:invoke'
export const REMOTE_RESOURCE_CHANGED_CHANNEL = 'tamber:remote-resources:changed'

const MAX_NAME = 160
const MAX_ID = 256
const MAX_LOCALE = 64
const MAX_PRIMITIVES = 128
const MAX_CURSOR = 1_024
const MAX_QUERY = 1_000
export const REMOTE_RESOURCE_LIST_LIMIT = 200
const MAX_CHANGED = 256
/**
 * Applies to the input as JSON text in UTF-8, so quotes, braces and member names count too.
 */
const MAX_INPUT_BYTES = 65_536

export interface RemoteResourceRef {
  collectionId: string
  kind: string
  id: string
}
export interface RemoteResourceClientDescriptor {
  protocolVersion: number
  /** What the client can draw. */
  primitives: string[]
  locale?: string
}
export interface RemoteResourceManifestRequest {
  client: RemoteResourceClientDescriptor
}
export interface RemoteCollectionListRequest extends RemoteResourceManifestRequest {
  collectionId: string
  cursor?: string
  query?: string
  limit?: number
}
export interface RemoteResourceGetRequest extends RemoteResourceManifestRequest {
  ref: RemoteResourceRef
  query?: string
}
/** Without a resource it is an action of the collection itself. */
export interface RemoteActionInvokeRequest extends RemoteResourceManifestRequest {
  collectionId: string
  actionId: string
  resourceRef?: RemoteResourceRef
  input?: UnknownRecord
}
/** Without references, any resource of the collection may have changed. */
export interface RemoteResourceChangedPayload {
  collectionId: string
  resourceRefs?: RemoteResourceRef[]
  revision?: string
}

/** A member that is there must fit: undefined for none, null for a wrong one. */
const optional = <T>(value: unknown, read: (value: unknown) => T | null): T | null | undefined =>
  value === undefined ? undefined : read(value)

/** Null as soon as one of them is wrong; those that are missing are left out. */
function gather<T extends object>(members: { [Name in keyof T]: T[Name] | null | undefined }): T | null {
  // Object.entries also lists members whose value is undefined, so wrong and missing ones can
  // still be told apart here.
  const entries = Object.entries(members)
  if (entries.some(([, value]) => value === null)) return null
  // A member that counts as none gets no key at all, rather than a key with undefined.
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined)) as T
}

/**
 * The version only has to be an integer from 1 upwards. It is not compared with
 * REMOTE_RESOURCE_PROTOCOL_VERSION, so a caller that depends on a certain version has to compare
 * it.
 */
export function parseRemoteResourceClientDescriptor(value: unknown): RemoteResourceClientDescriptor | null {
  const client = asRecord(value)
  // Repeats are dropped after the list is read, and the order of first appearance stays: status,
  // status, form becomes status, form. A null list passes through the `&&` below and makes gather
  // refuse the descriptor.
  const primitives = readList(client?.primitives, (name) => readName(name, MAX_NAME), MAX_PRIMITIVES)
  return gather<RemoteResourceClientDescriptor>({
    protocolVersion: readInteger(client?.protocolVersion, 1),
    primitives: primitives && [...new Set(primitives)],
    locale: optional(client?.locale, (locale) => readName(locale, MAX_LOCALE)),
  })
}

export function parseRemoteResourceRef(value: unknown): RemoteResourceRef | null {
  const ref = asRecord(value)
  return gather<RemoteResourceRef>({
    collectionId: readName(ref?.collectionId, MAX_NAME),
    kind: readName(ref?.kind, MAX_NAME),
    id: readName(ref?.id, MAX_ID),
  })
}

export const parseRemoteResourceManifestRequest = (value: unknown): RemoteResourceManifestRequest | null =>
  gather<RemoteResourceManifestRequest>({ client: parseRemoteResourceClientDescriptor(asRecord(value)?.client) })

/**
 * A limit that is too high is not cut down: 200 passes, 201 makes the request null. An empty query
 * is refused here as well.
 */
export function parseRemoteCollectionListRequest(value: unknown): RemoteCollectionListRequest | null {
  const request = asRecord(value)
  return gather<RemoteCollectionListRequest>({
    client: parseRemoteResourceClientDescriptor(request?.client),
    collectionId: readName(request?.collectionId, MAX_NAME),
    cursor: optional(request?.cursor, (cursor) => readName(cursor, MAX_CURSOR)),
    query: optional(request?.query, (query) => readName(query, MAX_QUERY)),
    limit: optional(request?.limit, (limit) => readInteger(limit, 1, REMOTE_RESOURCE_LIST_LIMIT)),
  })
}

/**
 * Unlike in a list request, an empty query counts as none and is left out of the result.
 */
export function parseRemoteResourceGetRequest(value: unknown): RemoteResourceGetRequest | null {
  const request = asRecord(value)
  return gather<RemoteResourceGetRequest>({
    client: parseRemoteResourceClientDescriptor(request?.client),
    ref: parseRemoteResourceRef(request?.ref),
    query: request?.query === '' ? undefined : optional(request?.query, (query) => readName(query, MAX_QUERY)),
  })
}

/**
 * Only undefined counts as missing: `resourceRef: null` refuses the request instead of addressing
 * the collection itself.
 */
export function parseRemoteActionInvokeRequest(value: unknown): RemoteActionInvokeRequest | null {
  const request = asRecord(value)
  return gather<RemoteActionInvokeRequest>({
    client: parseRemoteResourceClientDescriptor(request?.client),
    collectionId: readName(request?.collectionId, MAX_NAME),
    actionId: readName(request?.actionId, MAX_NAME),
    resourceRef: optional(request?.resourceRef, parseRemoteResourceRef),
    input: optional(request?.input, readInput),
  })
}

function readInput(value: unknown): UnknownRecord | null {
  const input = asRecord(value)
  // JSON.stringify throws on a cycle or a BigInt. The catch turns that into null, so such input
  // refuses the request just as input above the limit does.
  try {
    return input && new TextEncoder().encode(JSON.stringify(input)).length <= MAX_INPUT_BYTES ? input : null
  } catch {
    return null
  }
}

export function parseRemoteResourceChangedPayload(value: unknown): RemoteResourceChangedPayload | null {
  const change = asRecord(value)
  const collectionId = readName(change?.collectionId, MAX_NAME)
  // A reference into another collection counts as a wrong one, and a single one refuses the whole
  // notice: a change of `bot-groups` that lists a resource of `teammates` gives null.
  const isOwn = (ref: RemoteResourceRef | null) => (ref?.collectionId === collectionId ? ref : null)
  return gather<RemoteResourceChangedPayload>({
    collectionId,
    resourceRefs: optional(change?.resourceRefs, (refs) =>
      readList(refs, (ref) => isOwn(parseRemoteResourceRef(ref)), MAX_CHANGED),
    ),
    revision: optional(change?.revision, (revision) => readName(revision, MAX_CURSOR)),
  })
}

import type { OpenRecord } from 'tamber-shared/records'
import type {
  RemoteActionInvokeRequest,
  RemoteResourceGetRequest,
  RemoteResourceRef,
} from 'tamber-shared/remote-resource-requests'
import type { Desktop } from '../desktop.ts'

/** Something that the computer offers to phones without their knowing it beforehand. */
export interface Collection {
  id: string
  /** How it stands in the list of all collections; null or missing while it has no place of its own. */
  info?: () => OpenRecord | null
  list?: () => OpenRecord[]
  get?: (ref: RemoteResourceRef, request: RemoteResourceGetRequest) => unknown
  invoke?: (request: RemoteActionInvokeRequest) => unknown
}
export type CreateCollection = (desktop: Desktop) => Collection

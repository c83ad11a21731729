/*
 * Turns unknown values sent by a computer into typed resources with bounded texts and lists. An
 * item needs a valid reference into the collection that was asked for and a display with a title;
 * without them the whole item becomes null. Smaller parts fail on their own: an unusable link,
 * status or subtitle is left out and the rest stays. The text reader is shared by titles, labels
 * and previews, each with its own length limit.
 */
import { PLUGIN_COLLECTION } from 'tamber-shared/plugin-records/surfaces'
import { parseRemoteResourceRef, type RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { asRecord, readFitting, readMoment, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { normalizeRemoteActions, type RemoteAction } from './remote-actions'
import type { RemoteText } from './remote-text'

/** Something that a computer lists for the phone without the phone knowing it beforehand: a bot, a group, a plugin. */
export interface RemoteResource {
  readonly ref: RemoteResourceRef
  readonly revision: string
  readonly display: RemoteResourceDisplay
  readonly links: readonly RemoteResourceLink[]
  /** What can be done with it, where the lists of its collection say so. */
  readonly actions?: readonly RemoteAction[]
  /** Of a plugin: how its computer would have it stand among the others. */
  readonly pluginOrder?: UnknownRecord
}
export interface RemoteResourceDisplay {
  readonly title: RemoteText
  readonly subtitle?: RemoteText
  readonly preview?: RemoteText
  /**
   * The tone is an empty string when the computer sent none that could be read.
   */
  readonly status?: { readonly label: RemoteText; readonly tone: string }
  readonly timestamp?: number
  /** When somebody other than the user last wrote. */
  readonly lastReplyAt?: number
  readonly avatar?: UnknownRecord
  readonly badges?: readonly UnknownRecord[]
  readonly teammateActivity?: { readonly phase: string }
  readonly generation?: UnknownRecord
}
export interface RemoteResourceLink {
  readonly rel: string
  readonly label?: RemoteText
  readonly target:
    | { readonly kind: 'session'; readonly sessionId: string }
    | { readonly kind: 'resource'; readonly ref: RemoteResourceRef }
}

const MAX_NAME = 160
const MAX_ID = 256
const MAX_TEXT = 512
const MAX_PREVIEW = 8_192
const MAX_TRANSLATIONS = 32
const MAX_TAG = 64
const MAX_LINKS = 64
const MAX_BADGES = 16

/** Null for a text that is empty or too long; translations that do not fit are left out. */
export function normalizeRemoteText(value: unknown, maxLength: number): RemoteText | null {
  const plain = readName(value, maxLength)
  if (plain) return plain
  const record = asRecord(value)
  const fallback = readName(record?.fallback, maxLength)
  if (!fallback) return null
  // Unfit translations are dropped before the list is cut, so they use up none of the 32 places:
  // of 40 with 10 too long, the other 30 all stay.
  const translations = Object.entries(asRecord(record?.translations) ?? {})
    .flatMap(([tag, text]) => (readName(tag, MAX_TAG) && readName(text, maxLength) ? [[tag, text as string]] : []))
    .slice(0, MAX_TRANSLATIONS)
  return { fallback, ...(translations.length > 0 && { translations: Object.fromEntries(translations) }) }
}

/** An item of the collection that was asked for, or null. */
export function normalizeRemoteResource(value: unknown, collectionId: string): RemoteResource | null {
  const record = asRecord(value)
  const ref = parseRemoteResourceRef(record?.ref)
  const display = readDisplay(record?.display)
  // An item without a valid reference fails this comparison too, since undefined never equals the
  // collection id.
  if (ref?.collectionId !== collectionId || !display) return null
  const links = readFitting(record?.links, readLink, MAX_LINKS)
  // For other collections this is false, and spreading false adds nothing, so their items carry
  // neither actions nor an order.
  const plugin = collectionId === PLUGIN_COLLECTION && {
    actions: normalizeRemoteActions(record?.actions),
    ...(asRecord(record?.pluginOrder) && { pluginOrder: asRecord(record?.pluginOrder) as UnknownRecord }),
  }
  // A missing revision becomes an empty string and does not cost the item its place.
  return { ref, revision: readText(record?.revision) ?? '', display, links, ...plugin }
}

function readDisplay(value: unknown): RemoteResourceDisplay | null {
  const record = asRecord(value)
  const title = normalizeRemoteText(record?.title, MAX_TEXT)
  if (!record || !title) return null
  const status = asRecord(record.status)
  const label = normalizeRemoteText(status?.label, MAX_TEXT)
  const phase = readName(asRecord(record.teammateActivity)?.phase, MAX_NAME)
  // Readers give null for what does not fit, and `present` then removes those keys. A status
  // without a label disappears, while an empty tone inside a status stays, as only the top level
  // is filtered. An empty badge list is kept, unlike a missing one.
  return present({
    title,
    subtitle: normalizeRemoteText(record.subtitle, MAX_TEXT),
    preview: normalizeRemoteText(record.preview, MAX_PREVIEW),
    status: label && { label, tone: readText(status?.tone, MAX_TAG) ?? '' },
    timestamp: readMoment(record.timestamp),
    lastReplyAt: readMoment(record.lastReplyAt),
    avatar: asRecord(record.avatar),
    badges: Array.isArray(record.badges) ? readFitting(record.badges, asRecord, MAX_BADGES) : null,
    teammateActivity: phase && { phase },
    generation: asRecord(record.generation),
  }) as unknown as RemoteResourceDisplay
}

function readLink(value: unknown): RemoteResourceLink | null {
  const record = asRecord(value)
  const rel = readName(record?.rel, MAX_NAME)
  const target = asRecord(record?.target)
  // The target's kind decides which reader runs, so at most one of the two values is set, and the
  // target built below is unambiguous.
  const sessionId = target?.kind === 'session' ? readName(target.sessionId, MAX_ID) : null
  const ref = target?.kind === 'resource' ? parseRemoteResourceRef(target.ref) : null
  // A link needs a name for its relation and somewhere to lead; a missing label is no reason to
  // drop it.
  if (!rel || (!sessionId && !ref)) return null
  const label = normalizeRemoteText(record?.label, MAX_TEXT)
  return {
    rel,
    ...(label && { label }),
    target: sessionId ? { kind: 'session', sessionId } : { kind: 'resource', ref: ref as RemoteResourceRef },
  }
}

/**
 * Zero, false and empty lists pass, so a timestamp of 0 would not be lost here.
 */
const present = (record: UnknownRecord): UnknownRecord =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value != null && value !== ''))

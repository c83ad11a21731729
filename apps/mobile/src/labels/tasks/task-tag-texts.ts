/*
 * Works out the texts and revisions the app needs for a computer's task tags. Name keys and error
 * keys are both relative to the "taskTags" translations, though only name keys carry that prefix.
 * The catalogue is the reference for what a tag looks like now: a task's own tags serve as ids
 * into it, and an edit's revision is measured against it.
 */
import { asRecord, readText } from '@/lib/read-record'
import { compareTaskTags, TASK_TAG_COLORS, type TaskTag } from './task-tags'

/** Tags that every computer offers from the start. */
export const TASK_TAG_PRESETS = [
  { id: 'preset:important', name: 'Important', color: 'coral', textKey: 'presetImportant' },
  { id: 'preset:follow-up', name: 'Follow up', color: 'pink', textKey: 'presetFollowUp' },
  { id: 'preset:work', name: 'Work', color: 'indigo', textKey: 'presetWork' },
  { id: 'preset:life', name: 'Life', color: 'teal', textKey: 'presetLife' },
  { id: 'preset:ideas', name: 'Ideas', color: 'white', textKey: 'presetIdeas' },
  { id: 'preset:reference', name: 'Reference', color: 'gray', textKey: 'presetReference' },
] as const

/** The translation of a built-in name; null where the tag's own name is shown. */
export function taskTagNameKey({ id, name, nameCustomized }: TaskTag): string | null {
  if (nameCustomized) return null
  // The name must match as well as the id, so a preset renamed without the flag still shows its
  // own name.
  const preset = TASK_TAG_PRESETS.find((known) => known.id === id && known.name === name)
  if (preset) return `taskTags.${preset.textKey}`
  const color = TASK_TAG_COLORS.find((known) => id === `default:${known}`)
  // "default:red" named "Red" gives "taskTags.red"; named "Urgent" it gives null.
  return color && name === color.charAt(0).toUpperCase() + color.slice(1) ? `taskTags.${color}` : null
}

/** A task's tags as the catalogue has them now. */
export function reconcileTaskTags(
  own: readonly TaskTag[] | null | undefined,
  catalogue: readonly TaskTag[],
): TaskTag[] {
  const ids = new Set(own?.map(({ id }) => id))
  // Entries come from the catalogue, so tags deleted there drop out. `filter` makes a new array,
  // which keeps the sort from reordering the caller's catalogue.
  return catalogue.filter(({ id }) => ids.has(id)).sort(compareTaskTags)
}

/** An older copy of an unchanged tag is no conflict; of a changed one the computer decides. */
export function taskTagEditRevision(tag: TaskTag, catalogue: readonly TaskTag[]): number {
  const known = catalogue.find(({ id }) => id === tag.id)
  const isUnchanged =
    known?.name === tag.name &&
    known.color === tag.color &&
    (known.nameCustomized ?? false) === (tag.nameCustomized ?? false)
  // With revision 3 in hand and 5 in the catalogue, an equal tag is sent with 5 and a differing
  // one keeps 3, so that the difference stays noticeable.
  return known && isUnchanged ? Math.max(known.revision, tag.revision) : tag.revision
}

const READING_ACTIONS = ['get', 'list', 'find', 'previewDelete']
/**
 * Order matters: the first entry that matches by code or by message wins, so an earlier entry's
 * message pattern beats a later entry's exact code.
 */
const ERRORS: [key: string, codes: string[], message: RegExp][] = [
  ['remoteBusy', ['BACKPRESSURE', 'DEVICE_LINK_BUSY'], /\[(BACKPRESSURE|DEVICE_LINK_BUSY)\]/],
  [
    'unavailable',
    ['CHANNEL_NOT_ALLOWED', 'UNKNOWN_CHANNEL', 'UNSUPPORTED_CHANNEL', 'METHOD_NOT_FOUND'],
    /CHANNEL_NOT_ALLOWED|No handler|not supported|not allowed remotely|unknown channel/i,
  ],
  ['offline', ['DEVICE_OFFLINE', 'NOT_CONNECTED', 'LINK_NOT_OPEN'], /OFFLINE|disconnected/i],
  ['conflict', ['CONFLICT'], /\[CONFLICT\]/],
  ['favoritesFull', ['FAVORITES_FULL'], /\[FAVORITES_FULL\]/],
  ['alreadyExists', ['ALREADY_EXISTS'], /\[ALREADY_EXISTS\]/],
]

/** Which text under "taskTags." tells why an action failed. */
export function taskTagErrorKey(error: unknown, action: string): string {
  const record = (error instanceof Error ? error : asRecord(error)) as { code?: unknown; message?: unknown } | null
  const inner = asRecord((record as { error?: unknown } | null)?.error)
  // The outer code goes before that of a nested `error`. Without either, the empty string matches
  // no list and the message decides.
  const code = String(record?.code ?? inner?.code ?? '')
  const message = readText(record?.message) ?? readText(inner?.message) ?? String(error)
  const known = ERRORS.find(([, codes, pattern]) => codes.includes(code) || pattern.test(message))
  return known?.[0] ?? (READING_ACTIONS.includes(action) ? 'loadFailed' : 'failed')
}

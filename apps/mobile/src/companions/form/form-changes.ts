/*
 * Holds the rules by which fields of a form depend on each other, as pure functions over the
 * form's values. Most concern the panel "models", where slots 0 to 4 each spread over a route, an
 * effort and a fast field; other panels just get the one value replaced.
 */
import type { CompanionProfileField, CompanionProfilePanel, FormValues } from '../profile/profile-data'

/**
 * Must agree with the digits that `SLOT_FIELD` accepts.
 */
const LAST_SLOT = 4
const SLOT_FIELD = /^(route|effort|fast)([0-4])$/

/** Of a chain of models laid out as fields: "effort2" goes with the third model. */
function slotOf(panelId: string, fieldId: string): { part: string; slot: number } | null {
  const match = panelId === 'models' ? SLOT_FIELD.exec(fieldId) : null
  return match ? { part: match[1] ?? '', slot: Number(match[2]) } : null
}

/** Whether a field can't be changed as the form stands. */
export function isFieldOff(panelId: string, fieldId: string, values: FormValues): boolean {
  // `followsDefault` itself stays changeable; otherwise it could not be turned off again once it
  // has locked the other fields.
  if (panelId !== 'models' || fieldId === 'followsDefault') return false
  if (values.followsDefault === true) return true
  const place = slotOf(panelId, fieldId)
  // Effort and fast need a model in their slot; a route can be set even while empty.
  return place !== null && place.part !== 'route' && !values[`route${place.slot}`]
}

/** A model stands in a chain only once. */
export function isOptionTaken(panelId: string, fieldId: string, option: string, values: FormValues): boolean {
  if (option === '' || slotOf(panelId, fieldId)?.part !== 'route') return false
  // The field's own value doesn't count, so the option it holds now can still be chosen there.
  return Object.entries(values).some(([id, value]) => id.startsWith('route') && id !== fieldId && value === option)
}

/**
 * Returns a new set of values and leaves the given one as it was. Choosing a model resets its
 * slot's effort and fast; clearing one closes the gap, so the filled slots stay together.
 */
export function changeField(
  { id: panelId }: Pick<CompanionProfilePanel, 'id'>,
  fieldId: string,
  value: string | boolean,
  values: FormValues,
): FormValues {
  const next: Record<string, string | boolean> = { ...values, [fieldId]: value }
  const place = slotOf(panelId, fieldId)
  if (place?.part !== 'route') return next
  const { slot } = place
  if (value !== '') return { ...next, [`effort${slot}`]: '', [`fast${slot}`]: false }
  // Goes upwards, so each slot copies its neighbour before that one is overwritten. Clearing slot
  // 1 of m0 to m4 gives m0, m2, m3, m4 and an empty slot 4, which finds no slot 5 to copy.
  for (let at = slot; at <= LAST_SLOT; at++) {
    next[`route${at}`] = next[`route${at + 1}`] ?? ''
    next[`effort${at}`] = next[`effort${at + 1}`] ?? ''
    next[`fast${at}`] = next[`fast${at + 1}`] ?? false
  }
  return next
}

const MAX_LENGTHS: Readonly<Record<string, number>> = { name: 200, confirmName: 200, body: 55_000 }
/**
 * `hasOwn` keeps an ID such as "constructor" from finding what plain objects inherit.
 */
export const maxLengthOf = ({ id }: Pick<CompanionProfileField, 'id'>): number =>
  (Object.hasOwn(MAX_LENGTHS, id) && MAX_LENGTHS[id]) || 12_000

import type { CompanionProfilePanel, FormValues } from './profile-data'

type Value = string | boolean

const fieldValue = (values: FormValues, id: string): Value => values[id] ?? ''

const editedFields = ({ action, values }: CompanionProfilePanel, draft: FormValues): string[] =>
  (action?.fields ?? []).map(({ id }) => id).filter((id) => fieldValue(draft, id) !== fieldValue(values, id))

/** Deletes something, or does what can't be undone: only its own button runs it. */
export const isDestructive = ({ id, action }: CompanionProfilePanel): boolean =>
  id === 'delete' || id === 'remove' || action?.tone === 'destructive'

/** Something is missing that the computer needs. */
export const isIncomplete = ({ action }: CompanionProfilePanel, draft: FormValues): boolean =>
  action?.fields.some(({ id, kind, required }) => {
    return required && kind !== 'toggle' && String(fieldValue(draft, id)).trim() === ''
  }) ?? false

/** What goes to the computer: the changed fields alone, so that it keeps whatever else was changed there. */
export function inputOf(panel: CompanionProfilePanel, draft: FormValues, withChain: boolean): Record<string, Value> {
  const edited = new Set(editedFields(panel, draft))
  const isSent = (id: string) =>
    panel.id === 'delete' || edited.has(id) || (withChain && (id === 'modelChain' || id === 'followsDefault'))
  const fields = (panel.action?.fields ?? []).filter(({ id }) => isSent(id))
  return Object.fromEntries(fields.map(({ id }) => [id, fieldValue(draft, id)]))
}

/** The fields that were changed here and, to something else, on the computer. */
export function clashingFields(
  shown: CompanionProfilePanel,
  newer: CompanionProfilePanel,
  draft: FormValues,
): string[] {
  return editedFields(shown, draft).filter((id) => {
    const there = fieldValue(newer.values, id)
    return there !== fieldValue(shown.values, id) && there !== fieldValue(draft, id)
  })
}

/** The computer's newer values, with what was changed here on top. */
export function rebaseDraft(shown: CompanionProfilePanel, newer: CompanionProfilePanel, draft: FormValues): FormValues {
  const edited = editedFields(shown, draft).map((id) => [id, fieldValue(draft, id)])
  return { ...newer.values, ...Object.fromEntries(edited) }
}

/** Whether the computer holds what was to be sent: its answer may have been lost. */
export const holds = (panel: CompanionProfilePanel | undefined, input: Record<string, Value>): boolean =>
  panel !== undefined && Object.entries(input).every(([id, value]) => fieldValue(panel.values, id) === value)

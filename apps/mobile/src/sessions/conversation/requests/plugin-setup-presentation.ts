/*
 * Turns a plugin setup request into groups of steps with counts of what is done. Each raw step is
 * checked by readStep, placed in its group by groupSteps, and counted from the finished groups, so
 * the numbers fit what is shown. Unreadable values become null or a fallback and don't make the
 * whole setup fail.
 */
import { PLUGIN_SETUP_ACTION_KINDS, PLUGIN_SETUP_ERROR_CODES, PLUGIN_SETUP_PHASES } from 'tamber-shared/interactions'
import type { InteractionRequest } from 'tamber-shared/records'
import { asRecord, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'

export interface PluginSetupStep {
  id: string
  title: string
  description: string | null
  phase: string | null
  errorCode: string | null
  actionKind: string | null
  inlineFieldLabel: string | null
}
export interface PluginSetupGroup {
  id: string
  /** One of the steps is enough. */
  anyOf: boolean
  steps: PluginSetupStep[]
}
export interface RemotePluginSetupPresentation {
  wispName: string | null
  iconDataUrl: string | null
  intro: string | null
  groups: PluginSetupGroup[]
  satisfiedCount: number
  stepCount: number
  terminal: boolean
}

/**
 * Blank text counts as missing, so callers need to test for null only.
 */
const words = (value: unknown): string | null => readText(value)?.trim() || null

function readStep(record: UnknownRecord, place: number): PluginSetupStep | null {
  const title = words(record.title)
  // A step without a title has nothing to show and is left out.
  if (!title) return null
  const action = asRecord(record.action)
  const actionKind = readOneOf(action?.kind, PLUGIN_SETUP_ACTION_KINDS)
  // Only the first field of a form gives the label, and only when the action is an inline form.
  const fields = asRecord(action?.form)?.fields
  return {
    id: words(record.id) ?? `step-${place}`,
    title,
    description: words(record.description),
    phase: readOneOf(record.phase, PLUGIN_SETUP_PHASES),
    errorCode: readOneOf(record.errorCode, PLUGIN_SETUP_ERROR_CODES),
    actionKind,
    inlineFieldLabel: actionKind === 'inline_form' && Array.isArray(fields) ? words(asRecord(fields[0])?.label) : null,
  }
}

/** The steps of a setup, those that can stand for each other in one group. */
function groupSteps(steps: unknown): PluginSetupGroup[] {
  const groups: PluginSetupGroup[] = []
  const named = new Map<string, PluginSetupGroup>()
  // The place counts skipped entries too: if the first of two steps has no title, the second still
  // gets the fallback id 'step-1'.
  for (const [place, value] of (Array.isArray(steps) ? steps : []).entries()) {
    const record = asRecord(value)
    const step = record && readStep(record, place)
    if (!step) continue
    const groupId = words(record.groupId)
    // Steps with the same group id meet in one group even when others stand between them. The
    // group keeps the place of its first step. A step without a group id gets a group to itself.
    let group = groupId ? named.get(groupId) : undefined
    if (!group) {
      group = { id: groupId ?? `ungrouped-${place}`, anyOf: false, steps: [] }
      groups.push(group)
      if (groupId) named.set(groupId, group)
    }
    group.steps.push(step)
    // One step with this mode is enough to mark its whole group.
    if (groupId && record.groupMode === 'any_of') group.anyOf = true
  }
  const taken = new Set<string>()
  return groups.map((group) => {
    let id = group.id
    // A given id can equal a made-up one. If the step at place 0 names its group 'ungrouped-1' and
    // the step at place 1 names none, the second group becomes 'ungrouped-1-2'.
    for (let count = 2; taken.has(id); count++) id = `${group.id}-${count}`
    taken.add(id)
    // With a single step there is nothing to choose from, so the mark is dropped.
    return { ...group, id, anyOf: group.anyOf && group.steps.length > 1 }
  })
}

export function buildRemotePluginSetupPresentation(request: InteractionRequest): RemotePluginSetupPresentation {
  // A request of another kind reads as an empty setup: no groups, zero counts and not terminal.
  const setup: UnknownRecord = request.kind === 'plugin_setup' ? request : {}
  const wisp = asRecord(setup.wisp)
  // Passed on only if it holds image data itself; an icon given as a web address comes out as
  // null.
  const icon = readText(wisp?.iconDataUrl)
  const groups = groupSteps(setup.steps)
  // Steps are counted one by one, also in a group where one of them would do.
  const steps = groups.flatMap((group) => group.steps)
  return {
    wispName: words(wisp?.name),
    iconDataUrl: icon?.startsWith('data:image/') ? icon : null,
    intro: words(setup.intro),
    groups,
    satisfiedCount: steps.filter(({ phase }) => phase === 'satisfied').length,
    stepCount: steps.length,
    terminal: setup.terminal === true,
  }
}

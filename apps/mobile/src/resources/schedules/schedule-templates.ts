/*
 * Fills an automation template with the user's parameter values and lays it over a schedule draft.
 * A form would start from createTemplateParamDefaults, check with validateTemplateParamValues, and
 * then call applyTemplateToMobileScheduleDraft, which throws when a required parameter has neither
 * value nor default. The draft passed in is left unchanged. Most of the care goes into agent,
 * model, provider and device, which have to fit together after the merge.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { TextSource } from '@/labels/presentation-text'
import type { MobileScheduleDraft } from './schedule-draft'
import { localizeScheduleDraftValidation, type ScheduleDraftValidation, validationFailure } from './schedule-validation'

export interface ScheduleTemplateParameter {
  readonly key: string
  readonly label?: string
  readonly type: string
  readonly required?: boolean
  readonly default?: string
}
/** An automation ready to be made, but for the values of its parameters. */
export interface ScheduleTemplate {
  readonly id: string
  readonly name: string
  readonly description?: string
  readonly category?: string
  readonly source?: string
  /** With placeholders such as "{{target}}". */
  readonly prompt?: string
  readonly parameters?: readonly ScheduleTemplateParameter[]
  readonly recurring?: boolean
  readonly cronExpr?: string
  readonly timezone?: string
  readonly agentKind?: AgentKind
  readonly model?: string
  readonly providerId?: string
  readonly effort?: string
  readonly fastMode?: boolean | 'ultrafast'
  readonly useWorktree?: boolean
  readonly persistentSession?: boolean
  readonly notify?: { readonly desktop?: boolean; readonly feishu?: boolean; readonly wecomGroup?: boolean }
}
export type TemplateValues = Readonly<Record<string, string>>

/**
 * Allows no spaces inside the braces, so "{{ target }}" stays plain text. The g flag makes replace
 * reach every occurrence.
 */
const PLACEHOLDER = /\{\{([A-Za-z0-9_-]+)\}\}/g

/**
 * Looks at own properties only; otherwise a placeholder named "toString" would find the function
 * every object inherits.
 */
const valueIn = (values: TemplateValues, key: string): string | undefined =>
  Object.hasOwn(values, key) ? values[key] : undefined

/**
 * A parameter without a default gets no entry at all, while an empty default is kept as ''.
 */
export const createTemplateParamDefaults = ({ parameters = [] }: ScheduleTemplate): Record<string, string> =>
  Object.fromEntries(parameters.flatMap((one) => (one.default === undefined ? [] : [[one.key, one.default]])))

/** The prompt with its placeholders filled. What is filled in is never searched for placeholders itself. */
export function applyMobileTemplateParams(
  prompt: string,
  values: TemplateValues,
  parameters: readonly ScheduleTemplateParameter[],
): string {
  // An empty prompt returns before the required parameters are looked at, so it never throws.
  if (!prompt) return ''
  const missing = parameters.find((one) => one.required && !valueIn(values, one.key) && !one.default)
  if (missing) throw new Error(`Missing required template parameter: ${missing.key}`)
  const declared = new Map(parameters.map((one) => [one.key, one]))
  // A replacer function is used because replacement text given as a string would have sequences
  // such as "$&" interpreted, and a user's value may contain them.
  return prompt.replace(PLACEHOLDER, (placeholder, key: string) => {
    const parameter = declared.get(key)
    // An empty value falls back to the default. With "a" declared with default "x", "b" undeclared
    // and no values, "Fix {{a}} {{b}}" becomes "Fix x {{b}}": an undeclared name keeps its braces,
    // and a declared one without default becomes ''.
    return valueIn(values, key) || (parameter ? (parameter.default ?? '') : placeholder)
  })
}

/**
 * An empty label falls back to the key as well, so the message always has something to name unless
 * the key itself is empty.
 */
const labelOf = ({ parameters = [] }: ScheduleTemplate, key: string): string =>
  parameters.find((one) => one.key === key)?.label || key

export function validateTemplateParamValues(
  template: ScheduleTemplate,
  values: TemplateValues,
  localizer?: TextSource,
): ScheduleDraftValidation | null {
  // Reports the first gap in declaration order. It is stricter than the check in
  // applyMobileTemplateParams: a value of spaces is refused, and a value of '' hides the default,
  // so clearing a required field fails here.
  const missing = template.parameters?.find(
    (one) => one.required && !(valueIn(values, one.key) ?? one.default ?? '').trim(),
  )
  return missing ? missingParameter(template, missing.key, localizer) : null
}

function missingParameter(template: ScheduleTemplate, key: string, localizer?: TextSource): ScheduleDraftValidation {
  const label = labelOf(template, key)
  const failure = validationFailure(localizer, 'prompt', 'templateParameter', `请输入模板参数：${label}`, { label })
  // The key travels with the failure so that the message can be built anew later and the form can
  // tell which parameter is meant.
  return { ...failure, parameterKey: key }
}

/**
 * Rebuilds the message for the given localizer. A parameter failure is made again from the
 * template, so its label is looked up afresh; other failures use their stored key and values.
 */
export const localizeTemplateParamValidation = (
  failure: ScheduleDraftValidation,
  template: ScheduleTemplate,
  localizer?: TextSource,
): string =>
  failure.parameterKey === undefined
    ? localizeScheduleDraftValidation(failure, localizer)
    : missingParameter(template, failure.parameterKey, localizer).message

/**
 * The template wins where it says something, and the draft fills most gaps. Effort and fast mode
 * are exceptions: they come from the template alone, and are reset when it is silent.
 */
export function applyTemplateToMobileScheduleDraft(
  draft: MobileScheduleDraft,
  template: ScheduleTemplate,
  values: TemplateValues = {},
): MobileScheduleDraft {
  const agentKind = template.agentKind ?? draft.agentKind
  const isOtherAgent = agentKind !== draft.agentKind
  // The selection is new when the agent differs, the template names a model, or it sets a
  // provider, even to ''.
  const isSelectionNew = isOtherAgent || !!template.model?.trim() || template.providerId !== undefined
  // A model that was chosen on one computer means nothing beside a choice of the template's.
  const survives = !isOtherAgent && !(draft.modelAgentDeviceId && isSelectionNew)
  // A template model wins even when it is ''. Otherwise the draft's model stays only if it
  // survives: switching to another agent clears it, since it was picked for the old one.
  const model = template.model ?? (survives ? draft.model : '')
  const wecomGroup = template.notify?.wecomGroup ?? draft.notifyWecomGroup
  const { modelAgentDeviceId, ...rest } = draft
  // A new selection unties the draft from its computer by setting '', but a draft that never had
  // the member does not gain it.
  const deviceId = isSelectionNew && modelAgentDeviceId !== undefined ? '' : modelAgentDeviceId
  // The minute interval is emptied so that no earlier interval stands beside the template's cron
  // expression. A missing recurring flag means recurring; only false makes it manual. A template
  // that asks for a worktree also switches to a project workspace and drops the bound session.
  return {
    ...rest,
    name: template.name || draft.name,
    prompt: applyMobileTemplateParams(template.prompt ?? '', values, template.parameters ?? []),
    runMode: template.recurring === false ? 'manual' : 'recurring',
    cronExpr: template.cronExpr?.trim() || draft.cronExpr,
    timezone: template.timezone?.trim() || draft.timezone,
    intervalMinutes: '',
    intervalMinutesTouched: true,
    agentKind,
    ...((model.trim() || draft.modelAgentKind !== undefined) && { modelAgentKind: agentKind }),
    ...(deviceId !== undefined && { modelAgentDeviceId: deviceId }),
    model,
    providerId: template.providerId ?? (survives ? draft.providerId : ''),
    effort: template.effort ?? '',
    fastMode: template.fastMode === 'ultrafast' ? 'ultrafast' : template.fastMode === true,
    useWorktree: template.useWorktree ?? draft.useWorktree,
    ...(template.useWorktree && { workspaceKind: 'project', targetSessionId: '' }),
    persistentSession: template.persistentSession ?? draft.persistentSession,
    notifyDesktop: template.notify?.desktop ?? draft.notifyDesktop,
    notifyFeishu: template.notify?.feishu ?? draft.notifyFeishu,
    ...(wecomGroup !== undefined && { notifyWecomGroup: wecomGroup }),
  }
}

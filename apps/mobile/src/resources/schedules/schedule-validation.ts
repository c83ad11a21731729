/*
 * Checks a schedule draft field by field and reports the first problem, with the field to mark and
 * a message in the user's language. Each failure carries its message key, fallback and values
 * beside the finished message, so the text can be produced again with another localizer. Template
 * parameter failures are built through the same validationFailure. Null means that the draft
 * passed.
 */
import { presentationText, type TextSource } from '@/labels/presentation-text'
import {
  MOBILE_SCHEDULE_EFFORT_VALUES,
  MOBILE_SCHEDULE_PENDING_SESSION_ID,
  type MobileScheduleDraft,
} from './schedule-draft'
import { cronForIntervalMinutes, readIntervalMinutes, SUPPORTED_INTERVAL_MINUTES } from './schedule-interval'

/** The first thing that keeps a draft from being sent, and the field to mark. */
export interface ScheduleDraftValidation {
  readonly field:
    | 'name'
    | 'prompt'
    | 'timezone'
    | 'targetSessionId'
    | 'cronExpr'
    | 'intervalMinutes'
    | 'workingDir'
    | 'effort'
    | 'preRunHook'
  readonly message: string
  /**
   * The full key including the prefix, ready to be passed to presentationText.
   */
  readonly messageKey: string
  readonly messageFallback: string
  readonly messageValues?: Record<string, string>
  /** Of a template, the parameter that lacks a value. */
  readonly parameterKey?: string
}

/**
 * Put before the short key in validationFailure; callers pass just the last part, such as 'cron'.
 */
const KEY_PREFIX = 'devices.automations.presentation.validation.'
const EFFORTS = MOBILE_SCHEDULE_EFFORT_VALUES.join(' / ')

export const localizeScheduleDraftValidation = (
  failure: Pick<ScheduleDraftValidation, 'messageKey' | 'messageFallback' | 'messageValues'>,
  localizer?: TextSource,
): string => presentationText(localizer, failure.messageKey, failure.messageFallback, failure.messageValues)

export function validationFailure(
  localizer: TextSource | undefined,
  field: ScheduleDraftValidation['field'],
  key: string,
  messageFallback: string,
  messageValues?: Record<string, string>,
): ScheduleDraftValidation {
  // messageValues is left out when there are none, so the member is absent, not present as
  // undefined.
  const failure = { field, messageKey: KEY_PREFIX + key, messageFallback, ...(messageValues && { messageValues }) }
  return { ...failure, message: localizeScheduleDraftValidation(failure, localizer) }
}

/**
 * The order of the tests is the order in which the user meets the problems, as the first one
 * returns. Text fields are trimmed for testing only; the draft itself is not changed.
 */
export function validateMobileScheduleDraft(
  draft: MobileScheduleDraft,
  localizer?: TextSource,
): ScheduleDraftValidation | null {
  const fail = (...failure: [ScheduleDraftValidation['field'], string, string, Record<string, string>?]) =>
    validationFailure(localizer, ...failure)
  const target = draft.targetSessionId.trim()
  const effort = draft.effort.trim()

  if (!draft.name.trim()) return fail('name', 'name', '请输入任务名称')
  // A script automation may leave the prompt empty.
  if (draft.executionMode !== 'script' && !draft.prompt.trim()) return fail('prompt', 'prompt', '请输入任务提示词')
  if (!draft.timezone.trim()) return fail('timezone', 'timezone', '请输入时区')
  // This id marks a choice not yet made. It must be caught before the directory test below, where
  // it would pass for a real target.
  if (target === MOBILE_SCHEDULE_PENDING_SESSION_ID) {
    return fail('targetSessionId', 'boundSession', '请选择要绑定的任务')
  }
  // Cron and interval are checked for recurring automations only, so leftovers in these fields do
  // not block a manual one.
  if (draft.runMode === 'recurring') {
    if (!draft.cronExpr.trim()) return fail('cronExpr', 'cron', '请输入 cron 表达式')
    const minutes = readIntervalMinutes(draft.intervalMinutes)
    // A blank interval is allowed, as the cron expression alone is enough. Text that is filled in
    // but gives no minutes is an error.
    if (draft.intervalMinutes.trim() && !minutes) {
      return fail('intervalMinutes', 'intervalPositiveInteger', '间隔分钟必须是正整数')
    }
    // Even a readable number is refused when no cron expression can be made for it.
    if (minutes && !cronForIntervalMinutes(minutes)) {
      const steps = SUPPORTED_INTERVAL_MINUTES.join('、')
      const text = `分钟间隔必须能整除 60：请选择 ${steps} 分钟，或 1-23 小时的整点间隔`
      return fail('intervalMinutes', 'intervalUnsupported', text)
    }
  }
  // A project needs a directory unless the automation is bound to an existing session.
  if (draft.workspaceKind === 'project' && !target && !draft.workingDir.trim()) {
    return fail('workingDir', 'workingDir', '请输入项目目录')
  }
  // Blank effort passes. The cast is for the type checker: includes on the typed list would not
  // take an arbitrary string.
  if (effort && !(MOBILE_SCHEDULE_EFFORT_VALUES as readonly string[]).includes(effort)) {
    return fail('effort', 'effort', `推理强度只能是 ${EFFORTS}`, { values: EFFORTS })
  }
  const timeout = draft.preRunHook?.timeoutMs
  // Leaving the timeout out is fine; 0, negative numbers and fractions such as 1.5 are not.
  if (timeout !== undefined && !(Number.isSafeInteger(timeout) && Number(timeout) > 0)) {
    return fail('preRunHook', 'preRunHookTimeout', '检查超时必须是正整数毫秒')
  }
  return null
}

import { parseJson, readList, readText } from './read-record.ts'

export interface PlanReviewRequest {
  kind: 'plan_review'
  requestId: string
  plan: string | null
  planFilePath: string | null
}

export type PermissionDecision =
  | { kind: 'permission'; behavior: 'allow'; permissionUpdates?: object[] }
  | { kind: 'permission'; behavior: 'deny'; reason: string }
export type PlanReviewDecision =
  | { kind: 'plan_review'; decision: 'approve'; plan?: string }
  | { kind: 'plan_review'; decision: 'revise'; feedback: string; plan?: string }

/** Late answers to an asynchronous question; the agent on the computer reads the same markers. */
export const ASYNC_QUESTION_REPLY_OPEN = '<zephyn-question-reply>'
export const ASYNC_QUESTION_REPLY_CLOSE = '</zephyn-question-reply>'
export const ASYNC_QUESTION_LATE_SUFFIX = '\n\n(Answered after the turn had ended.)'

/** An answer as people read it. Several choices travel as the JSON text of a list. */
export function answerForPeople(answer: string): string {
  const choices = answer.startsWith('[') ? readList(parseJson(answer), (choice) => readText(choice)) : null
  return choices ? choices.join(', ') : answer
}

export const PLUGIN_SETUP_PHASES = ['pending', 'running', 'satisfied', 'failed', 'skipped']
export const PLUGIN_SETUP_ACTION_KINDS = ['inline_form', 'oauth_connect', 'manage_connection', 'open_settings']
export const PLUGIN_SETUP_ERROR_CODES = ['auth_failed', 'invalid_value', 'network', 'timeout', 'cancelled', 'unknown']

/** Lower-case tool names in permission requests. */
export const COMMAND_PERMISSION_TOOLS = new Set(['bash', 'exec', 'shell', 'command'])
export const FILE_READ_PERMISSION_TOOLS = new Set(['read', 'ls', 'grep', 'glob', 'find'])
export const FILE_WRITE_PERMISSION_TOOLS = new Set(['edit', 'multiedit', 'write', 'file_change'])

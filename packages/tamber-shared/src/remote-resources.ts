/**
 * Holds the fixed names, limits and codes for bot groups, companions and session import, with
 * small builders for references to their resources. Each reference has the same three members,
 * collectionId, kind and id.
 */
export const BOT_GROUP_CHAT_PRIMITIVE = 'bot-group-chat'
export const SESSION_CARDS_PLACEMENT = 'cards'

export const SESSION_IMPORT_REF = { collectionId: 'session-import', kind: 'candidates', id: 'all' }
export const sessionImportJobRef = (jobId: string) => ({ collectionId: 'session-import', kind: 'job', id: jobId })
export const SESSION_IMPORT_POLL_MS = 1_000

export const BOT_GROUP_MIN_MEMBERS = 2
export const BOT_GROUP_MAX_MEMBERS = 12
export const BOT_GROUP_NAME_MAX_CHARS = 80
/**
 * The same three ids give the same text each time, in the order group, execution, bot:
 * `bot-group:g1:e1:fern`.
 */
export const BOT_GROUP_CLIENT_ID = {
  memberTurn: (groupId: string, executionId: string, botId: string) => `bot-group:${groupId}:${executionId}:${botId}`,
}
export const BOT_GROUP_CAPABILITY_NOTICE_CODES = ['IMAGE_INPUT_UNSUPPORTED', 'FILES_UNAVAILABLE', 'TOOLS_UNAVAILABLE']
export const BOT_GROUP_RUNTIME_FAILURE_CODES = [
  'RUNTIME_ERROR',
  'RUNTIME_TIMEOUT',
  'IMAGE_INPUT_UNSUPPORTED',
  'MODEL_UNAVAILABLE',
  'AUTH_REQUIRED',
  'QUOTA_EXCEEDED',
  'RATE_LIMITED',
  'UPSTREAM_OVERLOADED',
  'REMOTE_DEVICE_LIMIT',
  'REMOTE_TOTAL_LIMIT',
]
export const COMPANION_AVATAR_PRESETS = ['zephyn', 'amber', 'fern']

// Companions: references inside the collections "teammates" and "companion-import"
const teammate = (id: string) => ({ collectionId: 'teammates', kind: 'bot', id })
export const COMPANION_CREATE_REF = teammate('create')
/**
 * For the bot `fern` the id is `memory:fern`. Collection and kind are the same as for its
 * automations, so the prefix alone keeps the two references apart.
 */
export const companionMemoryRef = (botId: string) => teammate(`memory:${botId}`)
export const companionAutomationsRef = (botId: string) => teammate(`automations:${botId}`)
export const companionImportRef = (readId: string) => ({ collectionId: 'companion-import', kind: 'import', id: readId })
export interface CompanionImportCheck {
  entryId: string
  status: 'done' | 'skipped' | 'failed'
  code?: string
}

/*
 * Turns codes from an import into keys of texts, and finds such a code inside a failure of unknown
 * shape. Two separate tables serve two questions: what an entry still needs, matched by patterns,
 * and why it was not taken over, matched by exact code. Both lookups accept a missing code and end
 * in a general key, so a code unknown to the tables still gets a text.
 */
import { errorCode } from '@/lib/coded-error'
import { asRecord, own, readText } from '@/lib/read-record'

/**
 * The first pattern that matches wins, so order matters: `DELIVERY_READ_FAILED` fits both
 * `^DELIVERY_` and the unanchored `READ_`, and has to meet the delivery one first. New broad
 * patterns belong near the end.
 */
const ISSUES: readonly (readonly [RegExp, key: string])[] = [
  [/^AUTOMATION_DEPENDENCY_NOT_SELECTED$/, 'missingSelection'],
  [/^NATIVE_AUTH_REFRESH_REQUIRED$/, 'authRefresh'],
  [/^SOURCE_TOOL_POLICY_NEEDS_MAPPING$/, 'toolMapping'],
  [/^AUTOMATION_MODEL_NEEDS_MAPPING$/, 'modelMapping'],
  [/^AUTOMATION_(CONTEXT|WORKDIR)_NEEDS_MAPPING$/, 'contextMapping'],
  [/^DELIVERY_/, 'deliveryFailed'],
  [/^SOURCE_(AUTOMATION_)?CHANGED$/, 'sourceChanged'],
  [/^CREDENTIAL_STORAGE_/, 'credentialFailed'],
  [/^AUTOMATION_SCRIPT_MISSING$/, 'scriptMissing'],
  [/^SOURCE_COMMAND_UNAVAILABLE$/, 'sourceCommand'],
  [/READ_|^VERIFICATION_MODEL_UNAVAILABLE$/, 'readFailed'],
]

/** Names the text that says what an entry needs. */
export const companionImportIssueKey = (code: string | undefined): string =>
  ISSUES.find(([pattern]) => pattern.test(code ?? ''))?.[1] ?? 'itemAttention'

/**
 * Several codes may share one key. The table is not a copy of the patterns above:
 * `IMPORT_DISK_FULL` gives `diskFull` here, but only `itemAttention` there.
 */
const REASONS: Record<string, string> = {
  SOURCE_DATABASE_DRIVER_UNAVAILABLE: 'databaseDriver',
  SOURCE_DATABASE_UNAVAILABLE: 'databaseUnavailable',
  SOURCE_DATABASE_INVALID: 'databaseUnavailable',
  SOURCE_DATABASE_TOO_LARGE: 'fileTooLarge',
  MEMORY_DESCRIPTION_TOO_LONG: 'memoryMetadata',
  MEMORY_TITLE_TOO_LONG: 'memoryMetadata',
  MEMORY_METADATA_INVALID: 'memoryMetadata',
  MEMORY_CONTENT_TOO_LARGE: 'fileTooLarge',
  MEMORY_WRITE_FAILED: 'memoryWrite',
  MEMORY_CHANGED: 'memoryChanged',
  MEMORY_STORAGE_UNAVAILABLE: 'memoryWrite',
  MEMORY_ATTACHMENT_UNSUPPORTED: 'attachmentUnsupported',
  SOURCE_FILE_TOO_LARGE: 'sourceFileTooLarge',
  SOURCE_SNAPSHOT_TOO_LARGE: 'snapshotTooLarge',
  SOURCE_ITEM_TOO_LARGE: 'itemTooLarge',
  IMPORT_DISK_FULL: 'diskFull',
  IMPORT_PERMISSION_DENIED: 'permissionDenied',
  IMPORT_SETUP_DEFERRED: 'setupDeferred',
  SOURCE_TOOL_POLICY_NEEDS_MAPPING: 'toolMapping',
  AUTOMATION_MODEL_NEEDS_MAPPING: 'modelMapping',
  AUTOMATION_CONTEXT_NEEDS_MAPPING: 'contextMapping',
  AUTOMATION_WORKDIR_NEEDS_MAPPING: 'contextMapping',
  SOURCE_AUTOMATION_INVALID: 'automationInvalid',
  AUTOMATION_TRIGGER_NEEDS_ADAPTER: 'automationInvalid',
  AUTOMATION_DATA_READ_FAILED: 'readFailed',
  AUTOMATION_READ_NOT_VERIFIED: 'readFailed',
  NATIVE_AUTH_REFRESH_REQUIRED: 'authRefresh',
  AUTOMATION_DEPENDENCY_NOT_SELECTED: 'missingSelection',
  SOURCE_COMMAND_UNAVAILABLE: 'sourceCommand',
  IMPORT_IM_BOT_OWNER_MISSING: 'imBotOwnerMissing',
  IMPORT_IM_BOT_GATEWAY_RUNNING: 'imBotGatewayRunning',
  IMPORT_IM_BOT_IN_USE: 'imBotInUse',
  IMPORT_IM_BOT_CONNECT_FAILED: 'imBotConnectFailed',
  IMPORT_IM_BOT_SOURCE_STOP_UNCONFIRMED: 'imBotSourceStopUnconfirmed',
  IMPORT_IM_BOT_SOURCE_CHANGED: 'imBotSourceChanged',
}

/** Names the text that says why an entry could not be taken over. */
export const companionImportReasonKey = (code: string | undefined): string =>
  readText(own(REASONS, code ?? '')) ?? 'itemFailed'

/**
 * An underscore counts as part of a word, so `\b` finds no start inside `INVALID_IMPORT_RESPONSE`,
 * and that is not taken for an `IMPORT_` code.
 */
const WORD = /\b(?:SOURCE|IMPORT|MEMORY|CREDENTIAL|AUTOMATION|PROFILE|PREVIEW|SELECTION)_[A-Z_]+\b/

/** The code of this kind that a failure carries, in its `code` or in its words. */
export function companionImportErrorCode(failure: unknown): string | undefined {
  const code = errorCode(failure) ?? ''
  const message = readText(asRecord(failure)?.message) ?? ''
  // A `code` that contains such a word is taken as a whole and the message is then ignored.
  // Otherwise just the matching word is cut from the message: `[IMPORT_DISK_FULL] no room` gives
  // `IMPORT_DISK_FULL`.
  const candidate = WORD.test(code) ? code : WORD.exec(message)?.[0]
  // Matters for a `code` with more around the word: `x MEMORY_CHANGED` passes the search but fails
  // here, and gives `undefined`.
  return candidate && /^[A-Z][A-Z_]+$/.test(candidate) ? candidate : undefined
}

/*
 * Patterns and upper bounds that the parsers import, kept in one place so that both directions are
 * measured alike. Text lengths count UTF-16 units, as string.length does, not bytes. Some values
 * depend on each other and have to change together.
 */
import { AGENT_KINDS } from '../agent-kind.ts'
import { IDENTIFIER } from '../identifiers.ts'

/** What both computers of a lent provider hold each other to. */
export const REMOTE_AGENT_ID_PATTERN = IDENTIFIER
export const REMOTE_AGENT_RUN_ID_PATTERN = IDENTIFIER
export const REMOTE_AGENT_BATCH_ID_PATTERN = IDENTIFIER
export const REMOTE_AGENT_CONN_ID_PATTERN = /^[A-Za-z0-9_-]{1,64}$/
export const REMOTE_AGENT_RESHARE_KEY_PATTERN = /^[A-Za-z0-9_.:-]{1,300}$/
export const REMOTE_AGENT_SKILL_KEY_PATTERN = /^[A-Za-z0-9_.:-]{1,160}$/
export const REMOTE_AGENT_DIGEST_PATTERN = /^[0-9a-f]{64}$/
export const REMOTE_AGENT_HEADER_NAME_PATTERN = /^[A-Za-z0-9!#$%&'*+.^_`|~-]{1,128}$/
/**
 * Whole groups of four, the last of which may be padded; empty text fits too, while line breaks
 * and the URL-safe alphabet don't.
 */
export const REMOTE_AGENT_BASE64_PATTERN = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/
/**
 * Equals 64 chunks of 524,288 bytes, the two upload limits below, so a full upload just reaches
 * it.
 */
export const REMOTE_AGENT_MAX_BODY_BYTES = 33_554_432
export const REMOTE_AGENT_MAX_UPLOAD_CHUNK_BYTES = 524_288
export const REMOTE_AGENT_MAX_UPLOAD_CHUNKS = 64
export const REMOTE_AGENT_MAX_TEXT_LENGTH = 1_048_576
export const REMOTE_AGENT_MAX_PUSH_FRAMES = 64
/**
 * Room for two texts of the full 1,048,576 length, so 64 frames can't all be that long.
 */
export const REMOTE_AGENT_MAX_PUSH_TOTAL_LENGTH = 2_097_152
export const REMOTE_AGENT_MAX_READ_BYTES = 524_288
export const REMOTE_AGENT_MAX_POLL_RUNS = 64
export const REMOTE_AGENT_MAX_ERROR_MESSAGE_LENGTH = 2_000
export const REMOTE_AGENT_MAX_PATH_LENGTH = 8_192
export const REMOTE_AGENT_MAX_HEADERS = 128
export const REMOTE_AGENT_MAX_HEADER_VALUE_LENGTH = 8_192
export const REMOTE_AGENT_MAX_RESHARE_NAME_LENGTH = 128
export const REMOTE_AGENT_MAX_RESHARE_ENTRIES = 64
export const REMOTE_AGENT_MAX_SKILL_DIGESTS = 512
export const REMOTE_AGENT_MAX_IDLE_RECLAIM_MINUTES = 1_440
export const REMOTE_AGENT_CALLBACK_NAMES = ['permission', 'question', 'hook'] as const
export const REMOTE_AGENT_KINDS = AGENT_KINDS
export const REMOTE_AGENT_RESHARE_STATES = ['accepted', 'declined', 'unavailable'] as const

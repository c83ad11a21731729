/**
 * Two plain string constants, without any logic of their own.
 */
export const COMPACTED_RESULT_KEY = '__zephynCompacted'
export const HANDOFF_ENGLISH_SOURCE_MARKER = '[source: en]'

import type { CompanionImportCheck } from './remote-resources.ts'

/** What a companion of another product on a computer consists of, in the order in which it is shown. */
export const companionImportCategories = [
  'personality',
  'memory',
  'skills',
  'bots',
  'connections',
  'automations',
] as const
export type CompanionImportCategory = (typeof companionImportCategories)[number]

export const COMPANION_IMPORT = 'companion-import'
/** A long answer comes in pieces of this length. All lengths count UTF-16 units. */
export const COMPANION_IMPORT_CHUNK_LENGTH = 262_144
export const COMPANION_IMPORT_READ_MAX_LENGTH = 134_217_728
/** A long selection goes out in pieces of this length. */
export const COMPANION_IMPORT_SELECTION_CHUNK_LENGTH = 8_192
/** A phone that names these can read answers in pieces, and knows chat bots as something to import. */
export const COMPANION_IMPORT_CHUNK_PRIMITIVE = 'companion-import-chunks-v1'
export const COMPANION_IMPORT_BOTS_PRIMITIVE = 'companion-import-bots-v1'

export interface CompanionImportSource {
  id: string
  name: string
  kind: 'hermes' | 'openclaw'
}

export interface CompanionImportEntry {
  id: string
  name: string
  category: CompanionImportCategory
  /** The computer would import it. */
  selected: boolean
  /** Entries that cannot be imported together with it. */
  exclusiveWith?: string[]
}

export interface CompanionImportPreview {
  id: string
  name: string
  avatarImageBase64?: string
  source: Pick<CompanionImportSource, 'id' | 'kind'>
  entries: CompanionImportEntry[]
  selectionChunks: boolean
  selectionRanges: boolean
}

/** First and last place of entries that stand side by side in the preview. */
export type CompanionImportRange = [first: number, last: number]

export interface CompanionImportSubmission {
  /** Names the import: the computer does it once, however often it is sent. */
  requestId: string
  previewId: string
  name: string
  avatarImageBase64: string
  entryIds: string[]
  entryRanges?: CompanionImportRange[]
  /** The other product stops what the companion takes over. */
  takeover: boolean
  deferSetup: true
}

export interface CompanionImportSelectionChunk {
  selectionChunk: { id: string; offset: number; total: number; text: string }
}

/** What one request carries. */
export type CompanionImportPart = CompanionImportSubmission | CompanionImportSelectionChunk

export interface CompanionImportReceipt {
  requestId: string
  status: 'running' | 'complete' | 'needs-attention'
  checks: CompanionImportCheck[]
}

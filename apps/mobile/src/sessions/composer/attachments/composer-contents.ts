import { getMobileAuthOwner } from '@/auth/auth-owner'
import { createStore, type Store } from '@/lib/store'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import type { RetainedSource } from '../../outbox/records/retained-files'
import type { CandidateAnnotation, IncomingShareOrder } from './uploads/upload-candidate'

/** The phone's own copy of what was uploaded, for a message that must travel with its bytes. */
export interface UploadedSource extends RetainedSource {
  localId: string
  /** The computer for which it was uploaded. */
  deviceId?: string
  incomingShareOrder?: IncomingShareOrder
}

export interface ComposerContents {
  attachments: readonly MobileAttachment[]
  /** A picture on this phone for an attachment's id. */
  previews: Readonly<Record<string, string>>
  /** Those of a message that is being edited: taken out of the composer, their files stay where they are. */
  borrowed?: ReadonlySet<string>
}

/** What a second edit of a marked picture starts from. */
export interface AnnotatedAttachment {
  annotation?: CandidateAnnotation
  /** Local files that belong to the attachment alone, or to it and one that is to replace it. */
  files: string[]
}

/** A marked picture on its way, and what it is to replace. */
export interface PendingAnnotation {
  files: string[]
  replaces?: string
}

export interface KeptComposer {
  contents: Store<ComposerContents>
  sources: Map<string, UploadedSource>
  annotated: Map<string, AnnotatedAttachment>
  /** By the address of the marked picture; handed to the upload queue, and neither uploaded nor given up. */
  marking: Map<string, PendingAnnotation>
}

const EMPTY: ComposerContents = { attachments: [], previews: {} }
const composers = new Map<string, KeptComposer>()

/** What stands in a composer stays there while the user looks at other tasks, each account's apart. */
export function composerContents(scope: string): KeptComposer {
  const key = `${getMobileAuthOwner().accountKey}/${scope}`
  const known = composers.get(key)
  if (known) return known
  const made: KeptComposer = {
    ...{ contents: createStore(EMPTY), sources: new Map(), annotated: new Map(), marking: new Map() },
  }
  composers.set(key, made)
  return made
}

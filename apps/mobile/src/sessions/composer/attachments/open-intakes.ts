import type { ComposerAttachmentIntake, ComposerAttachmentIntakeOptions } from './attachment-intake'
import type { UploadedSource } from './composer-contents'

export type IntakeSources = Map<string, UploadedSource>
export interface OpenIntake {
  intake: ComposerAttachmentIntake
  options: { current: ComposerAttachmentIntakeOptions }
}
/** Those of composers that are open, or that the user has left in the middle of an upload. */
export const openIntakes = new Map<IntakeSources, OpenIntake>()

/** Nothing of one account goes up with the rights of the next. */
export function discardComposerUploads(): void {
  for (const { intake } of openIntakes.values()) intake.discardAllPendingUploadsForScopeChange()
}

import { useEffect, useMemo, useRef } from 'react'
import { useStore } from '@/lib/use-store'
import { type ComposerAttachmentIntakeOptions, createAttachmentIntake } from './attachment-intake'
import type { UploadedSource } from './composer-contents'

/** What comes into this composer, and how far its uploads are. Leaving the composer ends them. */
export function useComposerAttachmentIntake(
  options: ComposerAttachmentIntakeOptions,
  sources: Map<string, UploadedSource>,
) {
  const current = useRef(options)
  current.current = options
  const intake = useMemo(() => createAttachmentIntake(() => current.current, sources), [sources])
  useEffect(() => () => intake.discardAllPendingUploadsForScopeChange(), [intake])
  return {
    intake,
    pendingUploads: useStore(intake.pendingUploads),
    pastePlaceholderCount: useStore(intake.pastePlaceholderCount),
  }
}

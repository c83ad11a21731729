import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import {
  type ComposerAttachmentIntake,
  type ComposerAttachmentIntakeOptions,
  createAttachmentIntake,
} from './attachment-intake'
import type { UploadedSource } from './composer-contents'

type Sources = Map<string, UploadedSource>
interface OpenIntake {
  intake: ComposerAttachmentIntake
  options: { current: ComposerAttachmentIntakeOptions }
}
/** Those of composers that are open, or that the user has left in the middle of an upload. */
const open = new Map<Sources, OpenIntake>()

function intakeOf(sources: Sources, given: ComposerAttachmentIntakeOptions): OpenIntake {
  const known = open.get(sources)
  if (known) return known
  const options = { current: given }
  const made = { intake: createAttachmentIntake(() => options.current, sources), options }
  open.set(sources, made)
  return made
}

/** Nothing of one account goes up with the rights of the next. */
export function discardComposerUploads(): void {
  for (const { intake } of open.values()) intake.discardAllPendingUploadsForScopeChange()
}

/** What comes into this composer, and how far its uploads are. They go on while the user looks at other tasks. */
export function useComposerAttachmentIntake(options: ComposerAttachmentIntakeOptions, sources: Sources) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: later options are handed on below
  const own = useMemo(() => intakeOf(sources, options), [sources])
  own.options.current = options
  const { intake } = own
  useEffect(() => {
    open.set(sources, own)
    return () => {
      if (intake.getPendingUploadCount() === 0) open.delete(sources)
    }
  }, [sources, own, intake])
  return {
    intake,
    pendingUploads: useStore(intake.pendingUploads),
    pastePlaceholderCount: useStore(intake.pastePlaceholderCount),
  }
}

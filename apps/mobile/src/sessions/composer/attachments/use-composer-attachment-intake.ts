import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import { type ComposerAttachmentIntakeOptions, createAttachmentIntake } from './attachment-intake'
import { type IntakeSources, type OpenIntake, openIntakes } from './open-intakes'

function intakeOf(sources: IntakeSources, given: ComposerAttachmentIntakeOptions): OpenIntake {
  const known = openIntakes.get(sources)
  if (known) return known
  const options = { current: given }
  const made = { intake: createAttachmentIntake(() => options.current, sources), options }
  openIntakes.set(sources, made)
  return made
}

/** What comes into this composer, and how far its uploads are. They go on while the user looks at other tasks. */
export function useComposerAttachmentIntake(options: ComposerAttachmentIntakeOptions, sources: IntakeSources) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: later options are handed on below
  const own = useMemo(() => intakeOf(sources, options), [sources])
  own.options.current = options
  const { intake } = own
  useEffect(() => {
    openIntakes.set(sources, own)
    return () => {
      if (intake.getPendingUploadCount() === 0) openIntakes.delete(sources)
    }
  }, [sources, own, intake])
  return {
    intake,
    pendingUploads: useStore(intake.pendingUploads),
    pastePlaceholderCount: useStore(intake.pastePlaceholderCount),
  }
}

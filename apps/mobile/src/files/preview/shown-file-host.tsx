import { lazy, Suspense } from 'react'
import { shownFile } from '@/files/transfers/shown-file'
import { useStore } from '@/lib/use-store'

/** The viewers are no part of what the app starts with. */
const RemoteAttachmentPreview = lazy(async () => ({
  default: (await import('./remote-attachment-preview')).RemoteAttachmentPreview,
}))

/** Shows over every screen what `showFile` was given. */
export function ShownFileHost() {
  const shown = useStore(shownFile)
  if (!shown) return null
  return (
    <Suspense>
      <RemoteAttachmentPreview {...shown} onClose={() => shownFile.set(null)} />
    </Suspense>
  )
}

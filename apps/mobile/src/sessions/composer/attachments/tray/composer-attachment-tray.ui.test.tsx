/*
 * Renders the tray and the compact badge and checks them by label, test id and text. The first
 * test covers which buttons still react while removal is disabled, the second what the badge shows
 * for different mixes of attachments. The shared fixtures are an image, a PDF and a failed image
 * upload.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import type { MobileAttachment } from '../../../outbox/attachments/attachment-record'
import { ComposerAttachmentCollapsedBadge } from './composer-attachment-collapsed-badge'
import { ComposerAttachmentTray } from './composer-attachment-tray'

// Unmounts after each test, so that the screen queries find only what the current one has
// rendered.
afterEach(cleanup)

const image = { id: 'i', name: 'a.png', category: 'image', size: 1 } as MobileAttachment
const file = { id: 'f', name: 'a.pdf', category: 'pdf', size: 1 } as MobileAttachment
const upload = { localId: 'u', kind: 'image', previewUri: 'data:,', name: 'b.png', size: 1, failed: true } as const

test('while nothing may be taken out, a failed upload can still be tried again', () => {
  const actions = { onRemove: vi.fn(), onPreview: vi.fn(), onRemovePending: vi.fn(), onRetryPending: vi.fn() }
  render(
    <ComposerAttachmentTray
      attachments={[image, file]}
      previews={{}}
      pendingUploads={[upload]}
      pastePlaceholderCount={2}
      removeDisabled
      testIDPrefix="t"
      {...actions}
    />,
  )
  // Two buttons belong to attachments and one to the failed upload, whose label differs from that
  // of a running one. None of these clicks may reach a callback.
  for (const label of ['Remove a.png', 'Remove a.pdf', 'Remove b.png, which was not uploaded'])
    fireEvent.click(screen.getByLabelText(label))
  fireEvent.click(screen.getByLabelText('Upload b.png again'))
  expect(actions.onRemove).not.toHaveBeenCalled()
  expect(actions.onRemovePending).not.toHaveBeenCalled()
  // Retrying takes no notice of removeDisabled, and it receives the localId of the upload.
  expect(actions.onRetryPending).toHaveBeenCalledWith('u')
  // A picture of which the phone has none is shown like any file.
  expect(screen.getAllByTestId('t.attachmentChip')).toHaveLength(2)
  expect(screen.getAllByTestId('t.attachmentPastePlaceholder')).toHaveLength(2)
})

test.each<{ shown: string; attachments: MobileAttachment[]; previews: Record<string, string>; text: string }>([
  { shown: 'the picture and how many more', attachments: [file, image, file], previews: { i: 'data:,' }, text: '+2' },
  { shown: 'the number without a picture', attachments: [file, file], previews: {}, text: '2' },
  { shown: 'one picture alone', attachments: [image], previews: { i: 'data:,' }, text: '' },
])('the badge of a compact composer shows $shown', ({ attachments, previews, text }) => {
  render(<ComposerAttachmentCollapsedBadge {...{ attachments, previews }} onPress={() => {}} testID="badge" />)
  // The picture itself adds no text, so what is compared is the cover's +2, the plain count of 2,
  // or nothing for one picture alone.
  expect(screen.getByTestId('badge').textContent).toBe(text)
})

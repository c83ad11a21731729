/*
 * Feeds picked pictures to the candidate builder with a converter that answers at once, and checks
 * the name, type and address under which each would be uploaded.
 */
import { expect, test } from 'vitest'
import { buildMobileImageAttachmentCandidate } from './image-attachments'

test.each([
  { image: { uri: 'file:///a/IMG.PNG?x=1' }, name: 'IMG.PNG', mimeType: 'image/png', converts: false },
  {
    image: { uri: 'blob:1', mimeType: 'image/png' },
    name: 'mobile-image-1.png',
    mimeType: 'image/png',
    converts: false,
  },
  { image: { uri: 'file:///a/x.heic' }, name: 'x.jpg', mimeType: 'image/jpeg', converts: true },
  // Some phones name a photo for what it is not.
  {
    image: { uri: 'file:///1', fileName: 'a.jpg', mimeType: 'image/HEIC' },
    ...{ name: 'a.jpg', mimeType: 'image/jpeg', converts: true },
  },
])('a picked picture goes out as $name', async ({ image, name, mimeType, converts }) => {
  const convertToJpeg = async () => 'file:///converted'
  const candidate = buildMobileImageAttachmentCandidate(image, 0, { convertToJpeg })
  // Without `resolve` the candidate is final; otherwise its result goes over the provisional
  // fields, so `x.heic` is compared with the converted address and type.
  const sent = 'resolve' in candidate ? { ...candidate, ...(await candidate.resolve()) } : candidate
  expect(sent).toMatchObject({ name, mimeType, uri: converts ? 'file:///converted' : image.uri })
})

/*
 * Renders the strip with one thumb, fires an error on its image by hand and expects the label of a
 * lost picture.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { buildMessageContentLayout } from '../../message-content-layout'
import { AttachmentThumbStrip } from './attachment-thumb-strip'

test('a picture that can be drawn from nowhere says so', async () => {
  // With ossRef null there is nothing to ask a resolver for, so this one failed address is enough.
  const thumb = { key: 'rain', name: 'rain.png', uri: 'https://rain.example/rain.png', ossRef: null, uploading: false }
  const { container } = render(
    <AttachmentThumbStrip layout={buildMessageContentLayout({ screenWidth: 390 })} thumbs={[thumb]} />,
  )
  const picture = container.querySelector('img')
  expect(picture).toBeTruthy()
  if (picture) fireEvent.error(picture)
  expect(await screen.findByLabelText(/could not|couldn|fail/i)).toBeTruthy()
})

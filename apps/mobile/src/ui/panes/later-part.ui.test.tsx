/*
 * Checks that a part whose first read fails shows one alert and nothing else, and that opening it
 * again reads it anew.
 */
import { act, render } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import type * as Alerts from '@/platform/device/alerts'
import { laterPart, MountLaterPart } from './later-part'

/**
 * Hoisted because `vi.mock` runs before the module's other statements, and its factory needs this
 * function.
 */
const showAlert = vi.hoisted(() => vi.fn())
vi.mock('@/platform/device/alerts', async (read) => ({ ...(await read<typeof Alerts>()), showAlert }))

const read = vi.fn().mockRejectedValueOnce(new Error('no network')).mockResolvedValue({ text: 'Here' })
const part = laterPart<{ text: string }>(read)

/**
 * `onUnavailable` must set `isOpen` back to false; otherwise the second click would change no
 * state and start no new read.
 */
function Screen() {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)} />
      <MountLaterPart part={part} open={isOpen} onUnavailable={() => setOpen(false)}>
        {({ text }) => text}
      </MountLaterPart>
    </>
  )
}

test('what could not be read says so once, and opens at the next try', async () => {
  const { container } = render(<Screen />)
  const open = () => act(async () => container.querySelector('button')?.click())
  expect(read).not.toHaveBeenCalled()
  await open()
  expect([container.textContent, showAlert.mock.calls.length]).toEqual(['', 1])
  await open()
  // The count stays at 1: the second read adds no alert.
  expect([container.textContent, showAlert.mock.calls.length]).toEqual(['Here', 1])
})

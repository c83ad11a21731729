/*
 * Covers the gap between drawing and subscribing: the mocked read gives undefined in the first
 * render, a layout effect then changes its answer, and the new verdict must be shown although no
 * listener has been told of it.
 */
import { render, screen } from '@testing-library/react'
import { useLayoutEffect } from 'react'
import { expect, test, vi } from 'vitest'
import { type RemotePathVerdict, remotePathVerdicts } from './path-verdicts'
import { useRemotePathVerdict } from './use-path-verdict'

let known: RemotePathVerdict | undefined

function Path() {
  const verdict = useRemotePathVerdict('key', '/notes.md', async () => ({ kind: 'file' }))
  useLayoutEffect(() => {
    known = 'file'
  }, [])
  return <p>{verdict ?? 'only words'}</p>
}

test('an answer that comes just as a path has been drawn is not missed', () => {
  known = undefined
  vi.spyOn(remotePathVerdicts, 'peekRemotePathVerdictForRender').mockImplementation(() => known)
  render(<Path />)
  expect(screen.getByText('file')).toBeTruthy()
})

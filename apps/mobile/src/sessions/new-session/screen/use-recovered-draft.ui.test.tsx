/*
 * Exercises the hook that puts a returned text back into the composer, at the moments when leaving
 * or a failed write could lose it. The draft is a small in-memory object whose hydration ends only
 * when the test calls read, which lets a test act before the words are there. Forgetting and
 * persisting are spies; the rest of the edit-draft module runs as it is.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { type ComposerDocument, emptyComposerDocument } from '../../composer/document/composer-document'
import { useRecoveredDraft } from './use-recovered-draft'

const kept = vi.hoisted(() => ({
  forgetCreationDraft: vi.fn(async () => undefined),
  persistNewSessionDraftEdit: vi.fn(async () => undefined),
}))
vi.mock('../creation/edit-draft', async (original) => ({ ...(await original<object>()), ...kept }))

/** The screen of a text that comes back, while the disk is still read. */
function openText() {
  let document: ComposerDocument = emptyComposerDocument()
  // Replaced once hydrate is called, which the hook does in its effect; read therefore looks it up
  // at call time.
  let answer = (): void => undefined
  const draft = {
    hydrate: () =>
      new Promise<void>((resolve) => {
        answer = resolve
      }),
    current: () => document,
    putBack(next: ComposerDocument) {
      document = next
    },
    flush: async () => undefined,
  }
  const recovering = {
    ...{ accountId: 'ada', deviceId: 'desk', uploads: [], creation: { draft: {}, deviceName: 'Desk' } },
    item: { sessionId: 's', clientId: 'first', text: 'Water the fern', attachmentSlots: [] },
  }
  const attachments = { count: 0, addFiles: async () => undefined }
  const hook = renderHook(
    (workingDir: string) =>
      useRecoveredDraft({
        ...{ recovering, draft, attachments },
        choices: { device: undefined, draft: { workingDir }, worktree: undefined },
      } as unknown as Parameters<typeof useRecoveredDraft>[0]),
    { initialProps: '/garden' },
  )
  // Emptying goes through the draft itself, as the hook judges emptiness by draft.current() when
  // it unmounts.
  return { ...hook, read: () => act(async () => answer()), clear: () => draft.putBack(emptyComposerDocument()) }
}

// The first text gets a new folder and is closed while hydration is pending, so both the queued
// save and the cleanup find that it was not shown.
test('a text is forgotten once the user has emptied it, not when they leave before it stands there', async () => {
  const hasty = openText()
  hasty.rerender('/shop')
  hasty.unmount()
  await hasty.read()
  expect(kept.forgetCreationDraft).not.toHaveBeenCalled()
  // That would say that the composer has the words.
  expect(kept.persistNewSessionDraftEdit).not.toHaveBeenCalled()

  const patient = openText()
  await patient.read()
  expect(kept.persistNewSessionDraftEdit).toHaveBeenCalled()
  patient.clear()
  patient.unmount()
  await vi.waitFor(() => expect(kept.forgetCreationDraft).toHaveBeenCalledOnce())
})

test('what found no room on the disk at first is kept with the next change', async () => {
  // Calls from the test before are cleared so the count starts at zero: one rejected write on
  // showing, then a second one after the folder changes.
  kept.persistNewSessionDraftEdit.mockClear().mockRejectedValueOnce(new Error('disk full'))
  const text = openText()
  await text.read()
  text.rerender('/shop')
  await vi.waitFor(() => expect(kept.persistNewSessionDraftEdit).toHaveBeenCalledTimes(2))
})

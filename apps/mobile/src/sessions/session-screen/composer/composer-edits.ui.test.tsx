/*
 * Runs the two hooks that edit a waiting input and the last message against one draft and one
 * store of files, with useComposerEdit between them as in the composer. openComposer builds that
 * set and returns handles: edits() gives the hooks as last rendered, atComputer() changes what the
 * computer reports, and shown() gives what the user would see. The draft and the claiming of files
 * run their own code, while calls to the computer are mocks that a test can make fail or wait.
 * Most tests begin an edit, disturb it, and then compare shown() with the draft "my draft" and its
 * file "mine".
 */
import { act, renderHook } from '@testing-library/react'
import { Activity, type ReactNode } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { DeviceLinkError } from '@/device-link/client/device-link-error'
import { CodedError, WordedError } from '@/lib/coded-error'
import { createStore } from '@/lib/store'
import type { ComposerAttachmentIntake } from '../../composer/attachments/attachment-intake'
import { claimAttachments } from '../../composer/attachments/claimed-attachments'
import type { ComposerContents } from '../../composer/attachments/composer-contents'
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  textComposerDocument,
} from '../../composer/document/composer-document'
import { clearComposerDrafts } from '../../composer/drafts/mobile-composer-drafts'
import { createSessionDraft } from '../../composer/drafts/session-draft'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import { remoteSessionStore } from '../../store/remote-session-store'
import { useComposerEdit } from './use-composer-edit'
import { useMessageEdit } from './use-message-edit'
import { useQueueEdit } from './use-queue-edit'

/**
 * The id also serves as name and path, so an expectation can tell files apart by id alone.
 */
const file = (id: string) => ({ id, name: id, path: id, ext: '', size: 1, category: 'file' }) as MobileAttachment
/**
 * The text follows from the id: queued('a') stands in the composer as "a as sent". A test that
 * wants a change has to commit or take some other text.
 */
const queued = (clientId: string, files: MobileAttachment[] = []) =>
  ({
    ...{ clientId, text: `${clientId} as sent`, persistedContent: '', model: '', workingDir: '/w', files },
    ...{ chatMessage: { role: 'user' }, createOpts: {} },
  }) as QueuedRemoteMessage

/** A composer that holds a draft with one file, and a computer that answers as the test says. */
async function openComposer() {
  const draft = createSessionDraft('task')
  await draft.hydrate()
  draft.take(textComposerDocument('my draft'))
  // The one place where files are held. The hooks reach it through attachments below and shown()
  // reads it directly, so both see the same state.
  const contents = createStore<ComposerContents>({ attachments: [file('mine')], previews: {} })
  const discarded: string[] = []
  // Takes files out without recording them as discarded; ids that are not held change nothing.
  const letGo = (ids: readonly string[]) =>
    contents.set((held) => ({ ...held, attachments: held.attachments.filter(({ id }) => !ids.includes(id)) }))
  const attachments = {
    isUploading: false,
    // Getters, because this object is made once and handed over at every render: a plain field
    // would keep the list of the first moment.
    get attachments() {
      return contents.get().attachments
    },
    get count() {
      return contents.get().attachments.length
    },
    claim: () =>
      claimAttachments({ claimPendingUploads: () => [] } as never as ComposerAttachmentIntake, contents, letGo),
    // Files that belong to the older message are borrowed and are not counted as discarded. With
    // "old" borrowed and "new" added, only "new" would be recorded.
    clear() {
      const { attachments: gone, borrowed } = contents.get()
      discarded.push(...gone.flatMap(({ id }) => (borrowed?.has(id) ? [] : id)))
      letGo(gone.map(({ id }) => id))
    },
    // Returns what was held before, which useComposerEdit puts aside and swaps in again when the
    // edit ends.
    swap(next: ComposerContents) {
      const held = contents.get()
      contents.set(next)
      return held
    },
  }
  const queue = (ids: string[], queueEditLocks: string[] = []) => ({
    ...{ pendingQueue: ids.map((id) => queued(id)), queueEditLocks, continuationTurnClientId: null },
  })
  const input = {
    setEditLock: vi.fn(async (_session: string, _clientId: string, _isLocked: boolean) => ({})),
    updateContent: vi.fn(async (..._given: unknown[]) => queue(['a'])),
    stop: vi.fn(async () => ({})),
  }
  const row = { sessionId: 'fern', id: 'r', clientId: 'c', rowid: 1, role: 'user', content: 'Water it', createdAt: 1 }
  // Answers every request with the same single message of the session "fern"; hasMore is false, so
  // there is no further page to ask for.
  const invoke = async () => ({ supported: true, version: 1, id: 'fern', items: [row], hasMore: false })
  const rewindCommit = vi.fn(async () => ({}))
  const errorLine = createStore<string | null>(null)
  const screen = {
    ...{ place: { sessionId: 'task', deviceId: 'desk', deviceName: '' }, errorLine },
    session: { id: 'task', workingDir: '/w' },
    sync: { request: async () => undefined },
    conversation: createStore(null),
    transport: { input, rewindCommit, rewindPreview: async () => null },
  } as never as Parameters<typeof useQueueEdit>[0] & Parameters<typeof useMessageEdit>[0]
  const send = vi.fn(async (..._given: unknown[]) => {})
  // abandon releases the claimed files, which is what submit relies on when it gives up after the
  // message was prepared.
  const prepare = vi.fn(async (document: ComposerDocument, claimed: ReturnType<typeof claimAttachments>) => ({
    send: () => send(document, claimed),
    abandon: async () => claimed.release(),
  }))
  // The wrapper reads this variable at each render. A hidden Activity runs the cleanups of effects
  // but keeps the state, so an edit is gone afterwards only if a cleanup has closed it.
  let mode: 'visible' | 'hidden' = 'visible'
  const wrapper = ({ children }: { children: ReactNode }) => <Activity mode={mode}>{children}</Activity>
  const hook = renderHook(
    () => {
      // Both hooks share this one editing. useMessageEdit finds out that the other edit is open
      // when isOpen() is true while its own edit is null.
      const editing = useComposerEdit(draft, attachments)
      const parts = { draft, editing, attachments, isSending: () => false }
      const queueEdit = useQueueEdit(screen, { ...parts, invoke })
      return {
        editing,
        queueEdit,
        messageEdit: useMessageEdit(screen, { ...parts, hasWaitingInputs: () => false, prepare }),
      }
    },
    { wrapper },
  )
  return {
    ...{ draft, input, rewindCommit, prepare, send, errorLine, discarded, unmount: hook.unmount },
    // Read anew at each call: the functions close over the edit of their render, so a kept object
    // would act on an old one.
    edits: () => hook.result.current,
    hideAndShow() {
      // The loop assigns the outer mode itself, so each rerender shows the wrapper the next value.
      for (mode of ['hidden', 'visible'] as const) hook.rerender()
    },
    // The added file does not enter the borrowed set, just like one that the user attaches during
    // an edit.
    add: (id: string) => contents.set((held) => ({ ...held, attachments: [...held.attachments, file(id)] })),
    // The text comes first, then the ids of the files in their order.
    shown: () => [composerDocumentProjectedText(draft.current()), ...contents.get().attachments.map(({ id }) => id)],
    atComputer: (...state: Parameters<typeof queue>) =>
      act(() => remoteSessionStore.setInputProjection('task', queue(...state))),
  }
}
const lastMessage = { document: textComposerDocument('said'), text: 'said', quotes: [] }
const changed = textComposerDocument('changed')

// Drafts and the store of sessions outlive a single test, so both are emptied before the next
// composer opens.
beforeEach(async () => {
  await clearComposerDrafts()
  remoteSessionStore.setInputProjection('task', { pendingQueue: [], continuationTurnClientId: null })
})

test('a saved edit keeps the file that was added to it, and the draft comes back', async () => {
  const { edits, atComputer, add, shown, input, discarded } = await openComposer()
  atComputer(['a'])
  act(() => edits().queueEdit.begin(queued('a', [file('old')])))
  expect(shown()).toEqual(['a as sent', 'old'])
  add('new')
  await act(() => edits().queueEdit.commit(changed))
  expect(input.updateContent.mock.lastCall?.[2]).toMatchObject({
    text: 'changed',
    files: [{ id: 'old' }, { id: 'new' }],
  })
  expect(shown()).toEqual(['my draft', 'mine'])
  // "old" was borrowed and "new" went along with the message, so neither may be counted as thrown
  // away.
  expect(discarded).toEqual([])
  // The input is held back when the edit begins and let go once it is saved.
  expect(input.setEditLock.mock.calls.map(([, , isLocked]) => isLocked)).toEqual([true, false])
})

test('an edit that was refused stays open with all that belongs to it, and can be saved later', async () => {
  const { edits, atComputer, shown, input, errorLine } = await openComposer()
  atComputer(['a'])
  input.setEditLock.mockRejectedValueOnce(new Error('away'))
  // Both refusals hold for one call only, so the second commit below goes through.
  input.updateContent.mockRejectedValueOnce(new WordedError('still away'))
  act(() => edits().queueEdit.begin(queued('a', [file('old')])))
  // The text is the one that was sent, yet the commit still reaches the computer: the error
  // expected next comes from updateContent.
  await act(() => edits().queueEdit.commit(textComposerDocument('a as sent')))
  expect([shown(), errorLine.get()]).toEqual([['a as sent', 'old'], 'still away'])
  await act(() => edits().queueEdit.commit(changed))
  expect([shown(), errorLine.get()]).toEqual([['my draft', 'mine'], null])
})

test('an input stays held back after its computer was away', async () => {
  const { edits, atComputer, input } = await openComposer()
  atComputer(['a'])
  act(() => edits().queueEdit.begin(queued('a')))
  atComputer(['a'], ['a'])
  // The lock has vanished from what the computer reports while the edit is still open, so it has
  // to be asked for a second time.
  atComputer(['a'])
  await vi.waitFor(() => expect(input.setEditLock).toHaveBeenCalledTimes(2))
  expect(input.setEditLock).toHaveBeenLastCalledWith('task', 'a', true)
})

test('what was changed in an input that the agent has begun with is not lost', async () => {
  const { edits, atComputer, draft, shown } = await openComposer()
  atComputer(['a'])
  act(() => edits().queueEdit.begin(queued('a')))
  draft.take(changed)
  // "a" no longer waits, so the edit closes without a call from the user.
  atComputer([])
  expect(edits().queueEdit.edit).toBeNull()
  // "changed" differs from "a as sent", so it is appended behind the draft after a blank line.
  expect(shown()).toEqual(['my draft\n\nchanged', 'mine'])
})

test('one message is edited at a time: another would be sent in its place', async () => {
  const { edits, atComputer, shown } = await openComposer()
  atComputer(['a'])
  act(() => edits().messageEdit.begin('last', lastMessage))
  act(() => edits().queueEdit.begin(queued('a')))
  // The refused edit leaves the open one untouched: "said" has no files, and "mine" is put aside
  // with the draft.
  expect([edits().queueEdit.edit, shown()]).toEqual([null, ['said']])
  act(() => edits().messageEdit.cancel())
  act(() => edits().queueEdit.begin(queued('a')))
  act(() => edits().messageEdit.begin('last', lastMessage))
  expect([edits().messageEdit.edit, shown()]).toEqual([null, ['a as sent']])
})

test('an edit ends with the sight of its screen: what is sent later is a message of its own', async () => {
  const { edits, atComputer, hideAndShow, shown } = await openComposer()
  atComputer(['a'])
  act(() => edits().queueEdit.begin(queued('a')))
  hideAndShow()
  expect([edits().queueEdit.edit, shown()]).toEqual([null, ['my draft', 'mine']])
  act(() => edits().messageEdit.begin('last', lastMessage))
  hideAndShow()
  expect([edits().messageEdit.edit, shown()]).toEqual([null, ['my draft', 'mine']])
})

test('an edited message that cannot be sent after all waits in front of the draft', async () => {
  const { edits, add, shown, send } = await openComposer()
  act(() => edits().messageEdit.begin('last', lastMessage))
  add('new')
  send.mockImplementationOnce(async (_document, claimed) => {
    ;(claimed as ReturnType<typeof claimAttachments>).release()
    // By now submit has closed the edit, so the released file lands among those of the draft.
    throw new Error('the disk is full')
  })
  await act(() => edits().messageEdit.submit(changed))
  // The text is put back in front, unlike the changes of a cancelled edit, which go behind the
  // draft.
  expect(shown()).toEqual(['changed\n\nmy draft', 'new', 'mine'])
})

test('leaving while the agent is being stopped keeps the edited message as a draft', async () => {
  const { draft, edits, shown, send, rewindCommit, unmount } = await openComposer()
  // The promise below hands its resolver to this variable at once, so the test decides when the
  // computer answers.
  let finish = (_patch: object) => {}
  rewindCommit.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  act(() => edits().messageEdit.begin('last', lastMessage))
  draft.take(changed)
  const submitted = edits().messageEdit.submit(changed)
  await vi.waitFor(() => expect(rewindCommit).toHaveBeenCalled())
  // While a submit is under way the original is entrusted to it, so this end appends no changes.
  // Only submit puts the text back, and "changed" appears once instead of twice.
  edits().editing.end()
  unmount()
  finish({})
  await submitted
  expect(shown()).toEqual(['changed\n\nmy draft', 'mine'])
  expect(send).not.toHaveBeenCalled()
})

test('nothing is taken back for a message that cannot be sent anew', async () => {
  const { edits, shown, rewindCommit, prepare, errorLine } = await openComposer()
  act(() => edits().messageEdit.begin('last', lastMessage))
  // When prepare itself fails, submit has no message to abandon, so the claim must be released in
  // here.
  prepare.mockImplementationOnce(async (_document, claimed) => {
    claimed.release()
    throw new WordedError('The photo is gone.')
  })
  await act(() => edits().messageEdit.submit(changed))
  expect(rewindCommit).not.toHaveBeenCalled()
  expect([edits().messageEdit.edit?.clientId, errorLine.get(), shown()]).toEqual([
    'last',
    'The photo is gone.',
    ['said'],
  ])
})

test('an edit goes on when its computer took the conversation back and ended before it said so', async () => {
  const { edits, send, rewindCommit } = await openComposer()
  act(() => edits().messageEdit.begin('last', lastMessage))
  // An answer lost in flight leaves open whether the conversation has gone back already.
  const lost = Object.assign(new DeviceLinkError('INVOKE_TIMEOUT', 'no answer'), { inFlight: true })
  // The second attempt no longer finds the message. After a lost answer this means that the first
  // one worked, so the edit goes on to send.
  rewindCommit.mockRejectedValueOnce(lost).mockRejectedValueOnce(new CodedError('NOT_FOUND', 'No such message'))
  await act(() => edits().messageEdit.submit(changed))
  expect(send).toHaveBeenCalledOnce()
})

test('what was changed in a message stays when its edit is called off', async () => {
  const { edits, atComputer, draft, shown } = await openComposer()
  act(() => edits().messageEdit.begin('last', lastMessage))
  draft.take(changed)
  act(() => edits().messageEdit.cancel())
  expect(shown()).toEqual(['my draft\n\nchanged', 'mine'])
  atComputer(['a', 'b'])
  act(() => edits().queueEdit.begin(queued('a')))
  draft.take(textComposerDocument('a anew'))
  // Beginning "b" while "a" is open gives up the place of "a", and its changed text goes behind
  // the draft. "b" is then finished unchanged and adds nothing.
  act(() => edits().queueEdit.begin(queued('b')))
  act(() => edits().queueEdit.finish())
  expect(shown()).toEqual(['my draft\n\nchanged\n\na anew', 'mine'])
})

test('an input that was changed while it waited still brings along the tasks that it links to', async () => {
  const { edits, atComputer, input } = await openComposer()
  atComputer(['a'])
  const fern = { sessionId: 'fern', deviceId: 'other' }
  act(() => edits().queueEdit.begin({ ...queued('a'), sessionRefs: [fern] }))
  // The link holds just the id of the session. Which computer it is on comes from the reference
  // given at begin.
  await act(() => edits().queueEdit.commit(textComposerDocument('See zephyn://session/fern')))
  expect(input.updateContent.mock.lastCall?.[2]).toMatchObject({
    sessionRefs: [fern],
    trustedSessionReferenceContexts: [fern],
  })
})

/*
 * Drives the rewind hook with a transport whose answers the test releases by hand. The first
 * request is closed before it is answered and must leave no trace; the second is answered,
 * committed and refused, and its error must show in the preview.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { i18n } from '@/i18n/i18n'
import { CodedError } from '@/lib/coded-error'
import { createStore } from '@/lib/store'
import { textComposerDocument } from '../../composer/document/composer-document'
import { createSessionDraft } from '../../composer/drafts/session-draft'
import { useRewind } from './use-rewind'

test('an answer for a closed sheet shows nothing, and a busy agent is named as what is in the way', async () => {
  // Holds one resolver per rewindPreview call, in order: answer(0) settles the first open and
  // answer(1) the second.
  const answers: ((preview: unknown) => void)[] = []
  const screen = {
    ...{ place: { sessionId: 'task', deviceId: 'desk', deviceName: '' }, errorLine: createStore(null) },
    ...{ sync: { request: async () => undefined }, conversation: createStore(null) },
    transport: {
      rewindPreview: () => new Promise((resolve) => answers.push(resolve)),
      rewindCommit: () => Promise.reject(new CodedError('SESSION_RUNNING')),
    },
  } as never as Parameters<typeof useRewind>[0]
  const options = { draft: createSessionDraft('task'), endMessageEdit: () => undefined }
  const { result } = renderHook(() => useRewind(screen, options))
  const document = textComposerDocument('a')
  const open = () => act(async () => void result.current.open('c', { text: 'a', quotes: [], document }))
  const answer = (at: number) => act(async () => answers[at]?.({ canRewind: true, conversationOnly: true }))

  await open()
  expect(result.current.isReading).toBe(true)
  act(() => result.current.close())
  // The open set the hook's counter to 1 and the close set it to 2, so this answer, still carrying
  // 1, is dropped.
  await answer(0)
  expect([result.current.isReading, result.current.preview]).toEqual([false, null])

  await open()
  await answer(1)
  await act(() => result.current.commit())
  expect(result.current.preview).toMatchObject({ errorText: i18n.t('interaction.rewind.agentAtWork') })
})

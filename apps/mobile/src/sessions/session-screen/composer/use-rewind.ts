/*
 * Runs a rewind in two steps: open reads what going back would undo and puts it in preview, and
 * commit carries it out from that preview. A counter shared by open and close lets only the answer
 * to the latest request show. A successful commit patches the stored session, ends a message edit,
 * puts the old message into the draft and then asks for a sync that replaces the messages. An
 * error lands in the open sheet or, without one, in the error line.
 */
import { useRef, useState } from 'react'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { isSessionRunningRemoteError } from '@/lib/remote-error'
import { textComposerDocument } from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import type { MessageDraft } from '../../conversation-view/bubble/message-draft'
import {
  buildRewindPreviewState,
  isCommitReadyRewindState,
  type RewindPreviewState,
  rewindCommitBindOpts,
} from '../../outbox/editing/message-edit'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { settleSaidInputs } from '../sends/settle-said-inputs'
import type { SessionScreenState } from '../session-screen-context'

interface RewindOptions {
  draft: SessionDraft
  /** An edit of a message that is gone from the conversation ends. */
  endMessageEdit: () => void
}

/** Takes a conversation back to before one of its messages, once the user has seen what that undoes. */
export function useRewind(
  screen: Pick<SessionScreenState, 'place' | 'transport' | 'errorLine' | 'sync' | 'conversation'>,
  { draft, endMessageEdit }: RewindOptions,
) {
  const { place, transport, errorLine, sync } = screen
  const { deviceId, sessionId } = place
  const [preview, setPreview] = useState<RewindPreviewState | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [isReading, setReading] = useState(false)
  const isOpen = useRef(false)
  // A running commit closes over the preview it began with; the ref tells it, after its awaits,
  // whether the sheet is still open.
  isOpen.current = preview !== null
  const asked = useRef(0)

  const close = () => {
    asked.current += 1
    setReading(false)
    setPreview(null)
  }
  const open = async (clientId: string, { text, quotes, orderedBody, document }: MessageDraft) => {
    errorLine.set(null)
    asked.current += 1
    const own = asked.current
    setReading(true)
    // A failed read goes on as null to buildRewindPreviewState, so open does not reject and the
    // reading state still ends.
    const found = await transport.rewindPreview(sessionId, clientId).catch(() => null)
    // The first open raises the counter from 0 to 1 and keeps own = 1; a close or a second open
    // makes it 2, so the late answer stops here without touching newer state.
    if (own !== asked.current) return
    setReading(false)
    setPreview(buildRewindPreviewState(clientId, text, found, quotes, orderedBody, document))
  }
  const commit = async () => {
    if (!preview || isBusy || !isCommitReadyRewindState(preview)) return
    setBusy(true)
    errorLine.set(null)
    const resume = draft.hold()
    try {
      // Awaited before the rewind: a rejection here goes to the catch, and rewindCommit is not
      // called.
      await settleSaidInputs(screen)
      const patch = await transport.rewindCommit(sessionId, preview.clientId, rewindCommitBindOpts(preview) ?? {})
      store.applySessionPatch(deviceId, sessionId, patch)
      endMessageEdit()
      // What was being written stays, behind the message that came back.
      draft.putBack(preview.draftDocument ?? textComposerDocument(preview.draftText), { focus: true })
      setPreview(null)
      resume()
      await sync.request({ reason: 'rewind-commit', replaceMessages: true })
    } catch (error) {
      const errorText = isSessionRunningRemoteError(error)
        ? i18n.t('interaction.rewind.agentAtWork')
        : humanizeRemoteError(error)
      // Said once: in the sheet, or in the conversation when the sheet has gone.
      if (isOpen.current) setPreview({ ...preview, kind: 'error', errorText })
      else errorLine.set(errorText)
    } finally {
      resume()
      setBusy(false)
    }
  }
  return { preview, isReading, isBusy, open, commit, close }
}
export type Rewind = ReturnType<typeof useRewind>

/*
 * Provides two contexts to the texts below it: one sends a text straight to the session, the other
 * takes a selected passage into the draft or into a side chat. Sending goes past the composer, so
 * its draft and files stay as they are.
 */
import { type ReactNode, useMemo, useRef } from 'react'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { NOTHING_ATTACHED } from '../../composer/attachments/claimed-attachments'
import { textComposerDocument } from '../../composer/document/composer-document'
import { SelectionQuoteContext } from '../../conversation-view/markdown/selection-menu-text'
import { type SessionQuickSend, SessionQuickSendProvider } from '../../conversation-view/rich-answer/interactions'
import type { SelectionQuoteHandlers } from '../../rich-text/pages/selection-quotes'
import { sendToSession } from '../sends/send-to-session'
import type { SessionScreenState } from '../session-screen-context'
import { useOpenSideChat } from '../side-chats/use-open-session'
import type { SessionComposerState } from './use-session-composer'

interface MessageTextActionsProps {
  screen: SessionScreenState
  composer: SessionComposerState
  children: ReactNode
}

/** Lets the texts of a conversation write back: buttons of answers send, and what is selected can be quoted. */
export function MessageTextActions({ screen, composer, children }: MessageTextActionsProps) {
  const openSideChat = useOpenSideChat(screen)
  // send is made once so that its context value never changes; through this ref it still reads the
  // screen of the latest render.
  const latest = useRef(screen)
  latest.current = screen
  const send = useMemo<SessionQuickSend>(
    () => async (text) => {
      const { place, session, backing, errorLine } = latest.current
      // Without a session nothing is sent and no error is shown; false tells the caller so.
      if (!session) return false
      try {
        const message = { document: textComposerDocument(text), attachments: NOTHING_ATTACHED }
        await sendToSession({ deviceId: place.deviceId, session, backing, ...message })
        return true
      } catch (error) {
        // A failure goes to the error line of the screen instead of being thrown at the button.
        errorLine.set(humanizeRemoteError(error))
        return false
      }
    },
    [],
  )
  const { draft } = composer
  const quotes = useMemo<SelectionQuoteHandlers>(
    () => ({
      commitQuote: draft.quote,
      askInSideChat: (text) => void openSideChat({ quote: text }),
    }),
    [draft, openSideChat],
  )
  return (
    <SessionQuickSendProvider value={send}>
      <SelectionQuoteContext value={quotes}>{children}</SelectionQuoteContext>
    </SessionQuickSendProvider>
  )
}

/*
 * Creates a side chat on the task's computer, puts its record into the session store and saves an
 * optional draft for it. The returned callback resolves to the record, or to null when there is no
 * main task, a creation is already running, the request failed or the user has moved on. Failures
 * it catches go to the screen's shared error line, and navigation is left to the caller.
 */
import { useCallback, useRef } from 'react'
import type { SessionRecord } from 'tamber-shared/records'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useTranslation } from '@/i18n/use-translation'
import { errorMessage } from '@/lib/coded-error'
import { formatRemoteError } from '@/lib/remote-error'
import { useIsShown } from '@/lib/use-is-shown'
import type { ComposerDocument } from '../../composer/document/composer-document'
import { truncateQuoteText } from '../../composer/drafts/composer-drafts'
import { saveComposerDocumentDraft } from '../../composer/drafts/mobile-composer-drafts'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { SessionScreenState } from '../session-screen-context'
import { mainTaskId } from './main-task'

const quoted = (text: string): ComposerDocument => ({
  version: 1,
  nodes: [{ type: 'quote', quote: { text: truncateQuoteText(text) } }],
})

/**
 * If both are given, the document is used and the quote is ignored.
 */
export interface Beginning {
  quote?: string
  document?: ComposerDocument
}

/**
 * Searched from top to bottom, and the first match wins. The marks are looked for inside the error
 * text; the key completes a 'session.sideChat' translation key.
 */
const REFUSALS: [marks: string[], key: string][] = [
  [['CHANNEL_NOT_ALLOWED', 'UNSUPPORTED_CAPABILITY', 'No handler'], 'unsupported'],
  [['NO_PRIOR_ASSISTANT'], 'waitForReply'],
]

/** Opens a conversation beside the task, so that a question does not disturb it. One at a time. */
export function useCreateSideChat({ place, session, transport, errorLine }: SessionScreenState) {
  const { deviceId, deviceName } = place
  const { t } = useTranslation()
  const main = mainTaskId(session)
  // A ref and not state, so that a second tap before the next render already sees it.
  const creating = useRef(false)
  const isShown = useIsShown()
  return useCallback(
    async ({ quote, document }: Beginning = {}): Promise<SessionRecord | null> => {
      if (!main || creating.current) return null
      // Captured before the request, so that a change of owner during the wait makes isCurrent
      // false.
      const owner = getMobileAuthOwner()
      // Nobody is led away from where they have gone meanwhile.
      const isCurrent = () => isShown() && isMobileAuthOwnerCurrent(owner)
      creating.current = true
      errorLine.set(null)
      try {
        const created = await transport.createSideChat(main)
        // The chat exists on the computer by now, but null keeps the caller from navigating to it.
        if (!isCurrent()) return null
        store.upsertDeviceSession(deviceId, deviceName, created)
        const draft = document ?? (quote ? quoted(quote) : null)
        // Awaited before returning, so that the draft is saved by the time the caller opens the
        // chat.
        if (draft) await saveComposerDocumentDraft(created.id, draft)
        return created
      } catch (error) {
        const said = `${formatRemoteError(error)} ${errorMessage(error)}`
        // An error text with 'No handler' in it gives 'unsupported'. Without a match the empty
        // array leaves the default 'createFailed'.
        const [, key = 'createFailed'] = REFUSALS.find(([marks]) => marks.some((mark) => said.includes(mark))) ?? []
        if (isCurrent()) errorLine.set(t(`session.sideChat.${key}`))
        return null
      } finally {
        creating.current = false
      }
    },
    [main, transport, errorLine, deviceId, deviceName, t, isShown],
  )
}

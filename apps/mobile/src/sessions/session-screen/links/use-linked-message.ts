/*
 * Turns a pasted message link into a reference that the composer can hold: a short label and the
 * message text for the agent. The link is parsed first, then the message is looked for in the
 * session store, and only if it is not there is the computer that has the session asked. A link
 * that names no message, or a message without display text, gives null.
 */
import { useCallback } from 'react'
import type { MessageRow } from 'tamber-shared/records'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { withDeadline } from '@/lib/abort'
import type { LoadedReference } from '../../composer/document/document-editing'
import { boundAgentReferenceText } from '../../composer/references/agent-input-references'
import {
  compactSessionMessageLabel,
  mobileSessionMessageDisplayText,
} from '../../conversation/messages/message-display-text'
import { parseSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { SessionScreenState } from '../session-screen-context'
import { findLinkedSession } from './use-session-links'

/** What is pasted waits no longer than this to be shown. */
const READ_LIMIT_MS = 1_000

/** Reads what the message behind a link says, from the phone or from its computer; null when neither can tell. */
export function useLinkedMessage({ place }: Pick<SessionScreenState, 'place'>) {
  const { deviceId: current } = place
  const { invoke, openLink } = useDeviceLinkOperations()
  return useCallback(
    async (url: string): Promise<LoadedReference | null> => {
      const link = parseSessionDeepLinkUrl(url)
      const messageId = link?.messageClientId
      if (!link || !messageId) return null
      // A link may carry either the client id or the record id, so both are compared.
      const find = (rows: readonly MessageRow[]) =>
        rows.find(({ clientId, id }) => clientId === messageId || id === messageId)
      // The remote way: find the computer, open the link to it, then ask for the rows around the
      // message and pick out the right one, as neighbours may come along.
      const read = async () => {
        const { deviceId } = findLinkedSession(link, current)
        if (!deviceId) return undefined
        await openLink(deviceId)
        const host = createMobileTamberTransport({ deviceId, invoke })
        return find(await host.aroundMessagesByClientId(link.sessionId, messageId, { radius: 1 }))
      }
      // The deadline spans opening the device link as well as reading. A message already in the
      // store never starts a remote read.
      const message = find(store.getMessages(link.sessionId)) ?? (await withDeadline(read(), READ_LIMIT_MS))
      const said = message && mobileSessionMessageDisplayText(message)
      if (!said) return null
      const { text, truncated } = boundAgentReferenceText(said)
      // The label is made from the whole text, the agent text from the bounded one, and the flag
      // tells whether something was cut off.
      return { label: compactSessionMessageLabel(said), agentText: text, agentTextTruncated: truncated }
    },
    [current, invoke, openLink],
  )
}

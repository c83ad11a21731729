import { createContext, useContext } from 'react'
import { splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { RichValue } from '../../rich-text/rich-answers/rich-answer-values'
import { RichInteractionMemory } from '../../rich-text/rich-answers/rich-interaction-memory'
import { RichSubmissionController } from '../../rich-text/rich-answers/rich-submissions'

const STORAGE_KEY = 'zephyn.richAnswer.viewState.v1'

/** What people chose and sent in answers, also after a restart. */
export const richInteractions = new RichInteractionMemory({
  read: () => keyValueStore.getItem(STORAGE_KEY),
  write: (text) => keyValueStore.setItem(STORAGE_KEY, text),
})
export const richSubmissions = new RichSubmissionController(richInteractions)

export const richViewStateKey = (userId: string | undefined, stateKey: string): string =>
  `${userId ?? 'signed-out'}:${stateKey}`

/** Sends a text as the user's next message; true once the task has taken it. Null where answers may not send. */
export type SessionQuickSend = (text: string) => Promise<boolean>
const QuickSendContext = createContext<SessionQuickSend | null>(null)
export const SessionQuickSendProvider = QuickSendContext.Provider
export const useSessionQuickSend = (): SessionQuickSend | null => useContext(QuickSendContext)

interface SnapshotPlace {
  userId?: string
  origin: { deviceId?: string; sessionId?: string }
  messageKey: string
}

/** What stands chosen in each rich block of a text, by where the block begins. */
export function snapshotRichAnswerValues(
  text: string,
  { userId, origin, messageKey }: SnapshotPlace,
): Record<number, Record<string, RichValue>> {
  const blocks = splitRichAnswer(text).filter(({ kind }) => kind === 'rich')
  return Object.fromEntries(
    blocks.flatMap(({ key }) => {
      const stateKey = [origin.deviceId ?? '', origin.sessionId ?? '', messageKey, key].join(':')
      const values = richInteractions.get(richViewStateKey(userId, stateKey))
      return values.size > 0 ? [[key, Object.fromEntries(values)]] : []
    }),
  )
}

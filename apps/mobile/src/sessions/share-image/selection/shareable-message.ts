import type { NormalizedMessage } from '../../conversation/messages/normalized-message'

type SharedFacts = Pick<
  NormalizedMessage,
  'kind' | 'systemCardType' | 'brumeCard' | 'hookSource' | 'isSyntheticTrigger'
>

/** What people and agents said; nothing that the system wrote between them. */
export const isShareableMessage = (message: SharedFacts): boolean =>
  (message.kind === 'user' || message.kind === 'assistant') &&
  !message.systemCardType &&
  !message.brumeCard &&
  (!message.hookSource || message.hookSource.userTextContent === true) &&
  message.isSyntheticTrigger !== true

import type { SessionDress } from '@/sessions/session-screen/dress/session-dress'
import { createTalkArrangement } from './arranged-talk'
import { CompanionActivity, CompanionRequests } from './companion-activity'
import { CompanionHeader } from './companion-header'
import { CompanionMessages } from './companion-messages'
import { ReplyStrip } from './reply-strip'

/** A companion's conversation is a task in other clothes. */
export const companionDress: SessionDress = {
  createArrangement: createTalkArrangement,
  Messages: CompanionMessages,
  Header: CompanionHeader,
  Activity: CompanionActivity,
  Requests: CompanionRequests,
  ComposerStrip: ReplyStrip,
}

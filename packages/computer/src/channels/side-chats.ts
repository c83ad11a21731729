/*
 * Creates and lists side chats, which are sessions that point to a main session as their parent.
 * Either request may name the main session or one of its side chats.
 */
import { HOST } from 'tamber-shared/channels'
import type { SessionRecord } from 'tamber-shared/records'
import { Refusal } from '../refusal.ts'
import { knownSession } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const RUNTIME = ['agentKind', 'model', 'providerId', 'effort', 'permissionMode', 'fastMode']
const PLACE = ['workspaceKind', 'workingDir', 'projectDir']

/** Conversations beside a task: with the same agent, in the same place. */
export const sideChatChannels: ChannelGroup = (desktop) => {
  const { store, sessions } = desktop
  const mainOf = (id: unknown): SessionRecord => {
    const session = knownSession(desktop, id)
    // One step up is enough, because side chats created here have the main session as their
    // parent, even when asked for from within another side chat.
    return session.source === 'side-chat' ? knownSession(desktop, session.parentSessionId) : session
  }
  return [
    serve(HOST.createSideChat, ([id]) => {
      const main = mainOf(id)
      if (!store.messages(main.id).some(({ role }) => role === 'assistant'))
        throw new Refusal('NO_PRIOR_ASSISTANT', 'The agent has not said anything yet')
      // Copied at this moment: a later change of model on the main session does not reach the side
      // chat through this.
      const inherited = Object.fromEntries([...RUNTIME, ...PLACE].map((field) => [field, main[field]]))
      return sessions.create({ ...inherited, source: 'side-chat', parentSessionId: main.id })
    }),
    serve(HOST.listSideChats, ([id]) => {
      const main = mainOf(id)
      return store
        .sessions()
        .filter(({ source, parentSessionId }) => source === 'side-chat' && parentSessionId === main.id)
        .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))
    }),
  ]
}

/*
 * Turns a command type and what is known about the session into the plain data of a card, in a
 * different shape for each type. Session and projection may be missing; every field then falls
 * back to a fixed value, so the builder needs no checks by its caller.
 */
import { appTexts, type TextSource } from '@/labels/presentation-text'
import { readText } from '@/lib/read-record'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { summarizeSessionSpend } from '@/models/usage/session-spend'
import {
  MOBILE_LOCAL_SYSTEM_COMMANDS,
  mergeMobileLocalSlashCommands,
  type SlashCommandEntry,
} from '../../composer/palettes/slash-commands'
import type { InputProjection } from '../../composer/queue/input-projection'
import type { RemoteSession } from '../../store/remote-session'

interface CardInput {
  session: RemoteSession | null
  /** What the agent and its computer understand. */
  remoteCommands?: readonly SlashCommandEntry[]
  contextUsage?: unknown
  contextError?: string
  projection?: Pick<InputProjection, 'queuePaused' | 'pendingQueue'>
}

const isLocal = (name: string) => MOBILE_LOCAL_SYSTEM_COMMANDS.some((command) => command.name === name)

/** What the answer to a command of the phone's own says; the card keeps it as it was when it was asked for. */
export function buildSystemCardData(type: string, input: CardInput, texts: TextSource = appTexts) {
  const { session, remoteCommands = [], contextUsage = null, contextError, projection } = input
  const text = (value: unknown) => readText(value) ?? ''
  switch (type) {
    case 'help':
      // The source goes by the exact name alone, whichever list the entry came from; other entries
      // keep their kind.
      return {
        commands: mergeMobileLocalSlashCommands(remoteCommands).map(({ name, description = '', kind }) => ({
          ...{ name, description, source: isLocal(name) ? 'mobile-local' : kind },
        })),
      }
    case 'context':
      // An error wins: usage is null then, even if a usage was passed along.
      return contextError ? { error: contextError, usage: null } : { usage: contextUsage }
    case 'cost': {
      const { detail, available } = summarizeSessionSpend(session, texts)
      return { detail, available }
    }
    case 'pwd':
      return { workingDir: text(session?.workingDir) }
    default:
      // Any type not named above gets the status data. fastMode has three results: 'ultrafast',
      // true, and false for anything else, including a missing value. Without a projection the
      // queue counts as running and empty.
      return {
        agent: mobileAgentLabel(session?.agentKind),
        fastMode: session?.fastMode === 'ultrafast' ? 'ultrafast' : session?.fastMode === true,
        model: text(session?.model),
        permissionMode: text(session?.permissionMode),
        queuePaused: projection?.queuePaused === true,
        queueSize: projection?.pendingQueue.length ?? 0,
        sessionStatus: text(session?.status) || 'unknown',
        title: text(session?.title),
      }
  }
}

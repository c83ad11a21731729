/*
 * Runs a composer document as a command when its text is one. The returned function asks commandIn
 * for a runner; without one the draft stays untouched and the result is false. Otherwise the draft
 * is cleared first, the runner is awaited, and the document goes back if it resolves to false or
 * throws. Runners leave their results in the session store, in the sheet or in a side chat.
 */
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { withDeadline } from '@/lib/abort'
import { errorMessage } from '@/lib/coded-error'
import { readText } from '@/lib/read-record'
import { modelNameOf } from '@/models/providers/use-model-name'
import {
  type ComposerDocument,
  composerDocumentHasContent,
  composerDocumentProjectedText,
} from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import {
  buildLearnCardData,
  buildLearnStartRequest,
  buildMobileSideChatDraft,
  mergeMobileGoalCommand,
  mergeMobileSideChatCommand,
  parseMobileDesktopCommand,
} from '../../composer/palettes/desktop-commands'
import { buildComposerPaletteCacheKey, readSlashCommandCache } from '../../composer/palettes/palette-cache'
import {
  parseMobileLocalSystemCommand,
  readSlashCommands,
  type SlashCommandEntry,
} from '../../composer/palettes/slash-commands'
import { readSlashCommandLists } from '../../composer/palettes/use-slash-commands'
import type { RemoteSession } from '../../store/remote-session'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { executeMobileGoalCommand } from '../goals/goal-command'
import type { SessionScreenState } from '../session-screen-context'
import { useOpenSideChat } from '../side-chats/use-open-session'
import { buildContextUsageCreateOpts } from '../usage/use-context-usage'
import { buildSystemCardData } from './system-card-data'

/** How long the list of commands waits for the computer's own. */
const HELP_WAIT_MS = 3_000
const SIDE_CHAT = 'session.sideChat.commandDescription'

/**
 * Carries out a message that is a command to the phone or to the computer, not to the agent. Resolves to false for any
 * other message; a command that fails is put back into the composer. The caller holds the draft meanwhile.
 */
export function useSessionCommands(screen: SessionScreenState, draft: SessionDraft) {
  const { place, session, transport, sheet, errorLine } = screen
  const { deviceId, sessionId } = place
  const { openLink } = useDeviceLinkOperations()
  const { t } = useTranslation()
  const openSideChat = useOpenSideChat(screen)

  return async (document: ComposerDocument): Promise<boolean> => {
    const run = session && commandIn(document)
    if (!run) return false
    draft.clearSent()
    errorLine.set(null)
    try {
      // Of the runners only openSideChat can resolve to false; the document then returns without
      // an error text.
      if (!(await run())) draft.putBack(document)
    } catch (error) {
      errorLine.set(humanizeRemoteError(error))
      draft.putBack(document)
    }
    // True even after a failure, because the document was a command and is already back in the
    // composer.
    return true
  }

  function commandIn(document: ComposerDocument): (() => Promise<boolean>) | null {
    const text = composerDocumentProjectedText(document)
    const command = parseMobileDesktopCommand(text, knownCommands())
    // Only a side chat can take a quote along.
    if (command?.name !== 'side' && document.nodes.some(({ type }) => type === 'quote')) return null
    // Comes after the quote check, so '/help' together with a quote is no command and yields null.
    const local = parseMobileLocalSystemCommand(text)
    if (local) return () => answer(local)
    if (command?.name === 'goal') return () => changeGoal(command.args)
    if (command?.name === 'learn') return () => learn(command.args)
    // Goal and learn are dealt with above, so any command left opens a side chat. If nothing
    // remains beside the command itself, the chat opens without a document.
    const rest = buildMobileSideChatDraft(document)
    return command && (() => openSideChat(composerDocumentHasContent(rest) ? { document: rest } : {}))
  }
  function knownCommands(): readonly SlashCommandEntry[] {
    const { agentKind, workingDir } = runtime()
    const key = buildComposerPaletteCacheKey(deviceId, agentKind, workingDir, sessionId)
    // Taken from the cache, so that a message can be recognised without waiting for the computer.
    return readSlashCommands(readSlashCommandCache(key))
  }
  /** Only a task that is there takes commands. */
  function runtime() {
    // The cast holds because commandIn is asked only when there is a session, and the runners come
    // from there.
    return buildContextUsageCreateOpts(session as RemoteSession)
  }

  async function answer(type: string): Promise<boolean> {
    // The queue is read before the wait for the computer, so the card shows it as it was when the
    // command was given.
    const known = { projection: store.getInputProjection(sessionId), ...(await askComputer(type)) }
    // A copy with the model's display name in place of its id; the stored session is not changed.
    const named = session && {
      ...session,
      model: modelNameOf(deviceId, session.agentKind, readText(session.model) ?? ''),
    }
    store.appendLocalSystemCard(sessionId, type, buildSystemCardData(type, { session: named, ...known }))
    return true
  }
  /** What only the computer knows. Without it the card says less, or says why. */
  async function askComputer(type: string) {
    if (type === 'help') {
      const lists = readSlashCommandLists({ ...runtime(), deviceId, sessionId, transport, openLink })
      const read = withDeadline(lists, HELP_WAIT_MS).then(({ commands }) => commands)
      // If the computer fails or takes longer than 3 seconds, the cached commands stand in, so
      // help still gets its card.
      const withSideChat = mergeMobileSideChatCommand(await read.catch(knownCommands), t(SIDE_CHAT))
      return { remoteCommands: mergeMobileGoalCommand(withSideChat, t('session.common.goalMode')) }
    }
    if (type !== 'context') return {}
    // A failure becomes a value here, not a throw: the card then tells the reason, and the
    // document is not put back.
    return transport.getContextUsage(sessionId, runtime()).then(
      (contextUsage) => ({ contextUsage }),
      (error) => ({ contextError: humanizeRemoteError(error) }),
    )
  }

  async function changeGoal(args: string): Promise<boolean> {
    const operations = { ...transport.goal, getStatus: transport.getGoalStatus }
    const { command, status } = await executeMobileGoalCommand(args, sessionId, operations)
    // Only undefined leaves the stored status alone; any other value, null included, is written.
    if (status !== undefined) store.setGoalStatus(sessionId, status)
    if (command.action === 'open-dialog') sheet.set({ kind: 'goal' })
    return true
  }

  async function learn(args: string): Promise<boolean> {
    // As with the context, a failed start resolves to a value and ends up in the card, so the text
    // does not return to the composer.
    const outcome = await transport.startLearn({ ...buildLearnStartRequest(args, sessionId) }).then(
      ({ runId }) => ({ runId }),
      (error) => ({ errorMessage: errorMessage(error) }),
    )
    store.appendLocalSystemCard(sessionId, 'learn', buildLearnCardData(outcome))
    return true
  }
}

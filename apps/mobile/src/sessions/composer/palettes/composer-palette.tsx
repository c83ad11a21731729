/*
 * Offers completions for what is being typed and writes the chosen one into the draft. The typed
 * text is searched for a trigger, whose kind decides which list appears. The slash and at lists
 * load their entries through a hook, cut them down to a few rows and hand the chosen entry up,
 * where it becomes a node that replaces the trigger. The document is read through `current()` only
 * at that moment, so the choice goes into its latest state.
 */
import { useIsFocused } from 'expo-router'
import { type RefObject, useMemo, useState } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useStore } from '@/lib/use-store'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { mentionComposerNode, slashCommandTextNode } from '../document/document-editing'
import type { SessionDraft } from '../drafts/session-draft'
import type { ComposerEditorHandle } from '../editor/composer-editor'
import { type AtResourceEntry, filterAtResources } from './at-resources'
import { ComposerPluginPalette } from './composer-plugin-palette'
import { placeComposerPlugin } from './composer-plugins'
import {
  type ComposerTrigger,
  completeTrigger,
  composerTypedText,
  detectComposerPluginTrigger,
  detectComposerTrigger,
} from './composer-trigger'
import { mergeMobileGoalCommand, mergeMobileSideChatCommand } from './desktop-commands'
import { ComposerPaletteFrame } from './palette-frame'
import {
  filterSlashCommands,
  MOBILE_LOCAL_SYSTEM_COMMANDS,
  mergeMobileLocalSlashCommands,
  type SlashCommandEntry,
} from './slash-commands'
import { useAtResources } from './use-at-resources'
import { type PalettePlace, useSlashCommands, withoutDesktop } from './use-slash-commands'

const MAX_ROWS = 5

interface PaletteProps {
  /** Where the message goes; without a session while that is still to be made, and null until it is known. */
  place: { deviceId: string; sessionId: string; agentKind: AgentKind; workingDir: string } | null
  transport: MobileTamberTransport
  draft: SessionDraft
  /** The sheet is open that leads to the plugins. */
  isAdding: boolean
  maxHeight: number
}

/** Finishes what somebody begins with "/", "@" or "$". Apart from the card, so that typing draws only the list again. */
export function ComposerPalette({ place, transport, draft: written, isAdding, maxHeight }: PaletteProps) {
  const { source: text, current, edit, field } = written
  const draft = useStore({ get: text.getSnapshot, subscribe: text.subscribe }, ({ document }) =>
    composerTypedText(document),
  )
  const { deviceId = '', sessionId = '', agentKind = 'claude-code', workingDir = '' } = place ?? {}
  const { status, openLink } = useDeviceLink(deviceId)
  const isReady = place !== null && status === 'online'
  // Stays the same object while its parts do, so the loading hooks are not handed a new source
  // with each typed letter. It is null until the place is known and the computer is online.
  const source = useMemo<PalettePlace | null>(
    () => (isReady ? { deviceId, sessionId, agentKind, workingDir, transport, openLink } : null),
    [isReady, deviceId, sessionId, agentKind, workingDir, transport, openLink],
  )
  const trigger = detectComposerTrigger(draft)
  const plugin = detectComposerPluginTrigger(draft)
  // Names the trigger by kind and `from`, without the query: a slash trigger with `from` 0 is
  // `slash:0` however many letters follow. A list that was closed therefore stays closed while the
  // same word is typed on.
  const begun = plugin ? `plugin:${plugin.from}` : trigger ? `${trigger.kind}:${trigger.from}` : null
  const [dismissed, setDismissed] = useState<string | null>(null)
  // Forgets the closing once no trigger is left, so that a new one in the same place opens its
  // list again. The check for null keeps this state change during rendering from repeating without
  // end.
  if (begun === null && dismissed !== null) setDismissed(null)
  const isShown = begun !== null && begun !== dismissed
  // Closes the list for this trigger alone; one of another kind or with another `from` has a
  // different key and still shows.
  useBackCloses(useIsFocused() && isShown, () => setDismissed(begun))
  // An open sheet enables the plugin palette as well, but only a trigger makes it visible.
  const wantsPlugin = isShown && plugin !== null
  return (
    <>
      {isSharedTaskPeer(deviceId) ? null : (
        <ComposerPluginPalette
          {...{ deviceId, workingDir, draft, field, maxHeight }}
          enabled={wantsPlugin || isAdding}
          visible={wantsPlugin}
          onSelect={(chosen, plugins) => edit(placeComposerPlugin(current(), chosen, plugins))}
          testID="session.pluginPalette"
        />
      )}
      {isShown && trigger?.kind === 'slash' ? (
        <SlashPalette
          {...{ source, trigger, field, maxHeight }}
          onSelect={({ name }) => edit(completeTrigger(current(), slashCommandTextNode(name)))}
        />
      ) : null}
      {isShown && trigger?.kind === 'at' ? (
        <AtPalette
          {...{ source, trigger, field, maxHeight }}
          onSelect={(found) => edit(completeTrigger(current(), mentionComposerNode(found)))}
        />
      ) : null}
    </>
  )
}

/**
 * What both lists take. `Entry` is the kind of row, and `onSelect` receives the whole entry
 * because a mention is built from more than a name.
 */
interface ListProps<Entry> {
  source: PalettePlace | null
  trigger: ComposerTrigger
  field: RefObject<ComposerEditorHandle | null>
  maxHeight: number
  onSelect: (entry: Entry) => void
}

function SlashPalette({ source, trigger, field, maxHeight, onSelect }: ListProps<SlashCommandEntry>) {
  const { t } = useTranslation()
  const { entries, loading, error } = useSlashCommands(source, true)
  // Also false while `source` is null, so the added commands appear only with an online computer
  // and an existing session.
  const hasTask = Boolean(source?.sessionId)
  const commands = useMemo(() => {
    // What the phone and the computer carry out themselves is about a task that exists.
    if (!hasTask) return withoutDesktop(entries)
    // Each merge takes the result of the one before, and the phone's own commands come last.
    const withSideChat = mergeMobileSideChatCommand(entries, t('session.sideChat.commandDescription'))
    return mergeMobileLocalSlashCommands(mergeMobileGoalCommand(withSideChat, t('session.common.goalMode')))
  }, [entries, hasTask, t])
  // Filtering follows the merging, so added commands must match the query and share the row limit.
  // The check below finds the phone's own commands by identity: a copy of one would lose its
  // translated description.
  const rows = filterSlashCommands(commands, trigger.query, MAX_ROWS)
  // The phone's own commands are told in its language.
  const ownWords = (command: SlashCommandEntry) =>
    MOBILE_LOCAL_SYSTEM_COMMANDS.includes(command) && t(`message.systemCard.help.command.${command.name}`)
  // The last choice for a row's second line, after the phone's own words, the description and the
  // source. A skill with none of these gets an empty line.
  const kindLabel = { 'agent-builtin': 'agent-cmd', desktop: 'desktop', 'agent-skill': '' }
  return (
    <ComposerPaletteFrame
      rows={rows.map((command) => ({
        id: `${command.kind}:${command.name}`,
        accessibilityLabel: t('session.common.insertCommand', { name: command.name }),
        primary: `/${command.name}`,
        secondary: ownWords(command) || command.description || command.source || kindLabel[command.kind],
        onPress: () => onSelect(command),
        testID: 'session.slashCommandRow',
      }))}
      {...{ field, maxHeight }}
      // What the phone knows itself need not wait for the computer.
      loading={loading && rows.length === 0}
      errorText={rows.length === 0 ? error : null}
      emptyText={t('session.common.noMatchingCommands')}
      testID="session.slashPalette"
    />
  )
}

function AtPalette({ source, trigger, field, maxHeight, onSelect }: ListProps<AtResourceEntry>) {
  const { t } = useTranslation()
  // The query goes to the hook and is applied again to the entries below, so a row that does not
  // match it is not shown. When the list was truncated, no match does not mean that nothing
  // exists, hence the other empty text.
  const { entries, loading, error, truncated } = useAtResources(source, trigger.query)
  return (
    <ComposerPaletteFrame
      rows={filterAtResources(entries, trigger.query, MAX_ROWS).map((item) => ({
        id: `${item.type}:${item.relPath}`,
        accessibilityLabel: t('session.common.insertResource', { name: item.name }),
        primary: item.type === 'dir' ? `${item.name}/` : item.name,
        secondary: item.type === 'agent' ? 'Agent' : item.relPath,
        onPress: () => onSelect(item),
        testID: 'session.atResourceRow',
      }))}
      {...{ field, maxHeight }}
      loading={loading}
      errorText={error}
      emptyText={t(truncated ? 'session.common.keepTypingToNarrow' : 'session.common.noMatchingResources')}
      testID="session.atPalette"
    />
  )
}

/*
 * Offers completions above the composer while the draft holds an unfinished trigger. The draft is
 * examined on each render for a plugin trigger and for a slash or at trigger, and what is found is
 * reduced to one key, which decides whether a palette shows or has been dismissed. The slash and
 * at lists share one frame and one set of props, get their entries from hooks fed by the same
 * source, and hand the chosen entry to the caller. Nothing here changes the draft; that is left to
 * the select callbacks.
 */
import { useIsFocused } from 'expo-router'
import { type RefObject, useMemo, useState } from 'react'
import { agentKindForSession } from 'tamber-shared/agent-kind'
import type { ComposerPlugin } from 'tamber-shared/records'
import { isSharedTaskPeer } from '@/device-link/client/scoped-peers'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import type { ComposerEditorHandle } from '../../composer/editor/composer-editor'
import { type AtResourceEntry, filterAtResources } from '../../composer/palettes/at-resources'
import { ComposerPluginPalette } from '../../composer/palettes/composer-plugin-palette'
import {
  type ComposerTrigger,
  detectComposerPluginTrigger,
  detectComposerTrigger,
} from '../../composer/palettes/composer-trigger'
import { mergeMobileGoalCommand, mergeMobileSideChatCommand } from '../../composer/palettes/desktop-commands'
import { ComposerPaletteFrame } from '../../composer/palettes/palette-frame'
import {
  filterSlashCommands,
  MOBILE_LOCAL_SYSTEM_COMMANDS,
  mergeMobileLocalSlashCommands,
  type SlashCommandEntry,
} from '../../composer/palettes/slash-commands'
import { useAtResources } from '../../composer/palettes/use-at-resources'
import { type PalettePlace, useSlashCommands } from '../../composer/palettes/use-slash-commands'
import { useSessionScreen } from '../session-screen-context'

/**
 * The limit given to both the slash and the at filter; the plugin palette isn't given it.
 */
const MAX_ROWS = 5

interface PaletteProps {
  /** What the user has written, as far as it was typed. */
  draft: string
  field: RefObject<ComposerEditorHandle | null>
  /** The sheet is open that leads to the plugins. */
  isAdding: boolean
  maxHeight: number
  onSelectCommand: (command: SlashCommandEntry) => void
  onSelectResource: (resource: AtResourceEntry) => void
  onSelectPlugin: (plugin: ComposerPlugin, plugins: readonly ComposerPlugin[]) => void
}

/** Finishes what somebody begins with "/", "@" or "$". */
export function SessionComposerPalette(props: PaletteProps) {
  const { draft, field, isAdding, maxHeight, onSelectCommand, onSelectResource, onSelectPlugin } = props
  const { place, session, transport } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { status, openLink } = useDeviceLink(deviceId)
  const workingDir = readText(session?.workingDir) ?? ''
  const agentKind = agentKindForSession(session?.agentKind)
  // Null until the session is known and its computer is online. The memo keeps the same object
  // between renders as long as no part of it changes, so a keystroke in the draft doesn't hand the
  // lists a new source.
  const source = useMemo<PalettePlace | null>(
    () => (session && status === 'online' ? { deviceId, sessionId, agentKind, workingDir, transport, openLink } : null),
    [session, status, deviceId, sessionId, agentKind, workingDir, transport, openLink],
  )
  const trigger = detectComposerTrigger(draft)
  const plugin = detectComposerPluginTrigger(draft)
  // Made of the kind and the start, without the query. A key such as "slash:0" stays the same
  // while more letters follow, so a dismissed palette doesn't come back with the next one. A
  // plugin trigger takes precedence when both are found.
  const begun = plugin ? `plugin:${plugin.from}` : trigger ? `${trigger.kind}:${trigger.from}` : null
  const [dismissed, setDismissed] = useState<string | null>(null)
  // Once the trigger is gone the dismissal is forgotten, so that beginning again at the same place
  // opens the palette. React allows a component to set its own state while rendering; the check
  // for null keeps that from repeating without end.
  if (begun === null && dismissed !== null) setDismissed(null)
  const isShown = begun !== null && begun !== dismissed
  // Going back remembers the present key instead of touching the draft. The focus check leaves the
  // gesture alone while another screen is in front.
  useBackCloses(useIsFocused() && isShown, () => setDismissed(begun))
  // Being enabled and being visible differ for plugins: the open adding sheet enables the palette
  // without showing it.
  const wantsPlugin = isShown && plugin !== null
  // The slash and at lists are mounted just while they are shown, so their hooks don't run for an
  // ordinary draft. The plugin palette stays mounted, except for a shared task peer, where it is
  // left out.
  return (
    <>
      {isSharedTaskPeer(deviceId) ? null : (
        <ComposerPluginPalette
          {...{ deviceId, workingDir, draft, field, maxHeight }}
          enabled={wantsPlugin || isAdding}
          visible={wantsPlugin}
          onSelect={onSelectPlugin}
          testID="session.pluginPalette"
        />
      )}
      {isShown && trigger?.kind === 'slash' ? (
        <SlashPalette {...{ source, trigger, field, maxHeight }} onSelect={onSelectCommand} />
      ) : null}
      {isShown && trigger?.kind === 'at' ? (
        <AtPalette {...{ source, trigger, field, maxHeight }} onSelect={onSelectResource} />
      ) : null}
    </>
  )
}

/**
 * What the slash and at lists have in common; Entry is the kind of row they hand back when
 * pressed.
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
  // Each merge works on the result of the one before: side chat, goal, then the phone's local
  // commands. The query isn't part of the memo, so typing filters the merged list without building
  // it again.
  const commands = useMemo(() => {
    const withSideChat = mergeMobileSideChatCommand(entries, t('session.sideChat.commandDescription'))
    return mergeMobileLocalSlashCommands(mergeMobileGoalCommand(withSideChat, t('session.common.goalMode')))
  }, [entries, t])
  const rows = filterSlashCommands(commands, trigger.query, MAX_ROWS)
  // The phone's own commands are told in its language.
  const ownWords = (command: SlashCommandEntry) =>
    MOBILE_LOCAL_SYSTEM_COMMANDS.includes(command) && t(`message.systemCard.help.command.${command.name}`)
  // The last resort for the second line, after the phone's own words, the description and the
  // source. A skill with none of these gets an empty line. The own words apply to the very objects
  // of the local list, since includes compares by identity.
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

/**
 * Unlike the slash list, the query goes to the hook as well and the entries are filtered by it
 * again here. Loading and errors are passed on even when there are rows.
 */
function AtPalette({ source, trigger, field, maxHeight, onSelect }: ListProps<AtResourceEntry>) {
  const { t } = useTranslation()
  const { entries, loading, error, truncated } = useAtResources(source, trigger.query)
  // A directory is marked by a trailing slash. When no row is left and the entries were cut short,
  // the empty text asks for more letters instead of saying that nothing matches.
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

/*
 * Shows beneath a row of work which plugins took part in it. usePluginWork joins two sources: the
 * session's messages, from which the calls are collected, and the drawn items, which give the rows
 * to hang them on. The result is a map by row key that CompanionMessages puts into the context and
 * PluginsUsed looks up. useBetweenAnswers holds both inputs still while only words change, so the
 * joining is not repeated for every piece of text.
 */
import { Puzzle } from 'lucide-react-native'
import { createContext, useContext, useMemo, useRef } from 'react'
import { View } from 'react-native'
import type { MessageRow } from 'tamber-shared/records'
import { humanizeToolToken } from 'tamber-shared/tool-calls/tool-text'
import { withKeys } from '@/lib/with-keys'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import {
  collectCompanionPluginInvocations,
  companionPluginSourceMessages,
} from '@/sessions/conversation/work/plugin-invocations'
import { companionPluginWorkEntries, type PluginWorkEntry } from '@/sessions/conversation/work/plugin-work-entries'
import { useRemoteSessionMessages } from '@/sessions/store/use-session-store'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

type PluginWork = ReadonlyMap<string, PluginWorkEntry>

/** By the key of the row that holds a turn's work. */
export const PluginWorkContext = createContext<PluginWork>(new Map())

const isAnswer = (item: MessageRenderItem) => item.type === 'message' && item.message.kind === 'assistant'
/**
 * Defined by exclusion: any role but these three counts as words.
 */
const isAnswerRow = ({ role }: MessageRow) => role !== 'user' && role !== 'tool_use' && role !== 'tool_result'

/** Words come in many times a second and change nothing here, however long the conversation above them is. */
function useBetweenAnswers<T>(entries: readonly T[], isWords: (entry: T) => boolean): readonly T[] {
  const held = useRef(entries)
  const isSame = (entry: T, at: number) => {
    // An entry is always there to compare, since the lengths are checked before this runs.
    const before = held.current[at] as T
    // Both sides must be words. If a tool call took the place of words at the same position, the
    // list has to be renewed.
    return entry === before || (isWords(entry) && isWords(before))
  }
  // An answer growing from "Hel" to "Hello" keeps the old array, while an added tool call changes
  // the length and replaces it.
  if (entries.length !== held.current.length || !entries.every(isSame)) held.current = entries
  // The words in this list may be out of date, so it is fit for finding calls and rows but not for
  // reading text.
  return held.current
}

export function usePluginWork(sessionId: string, items: readonly MessageRenderItem[]): PluginWork {
  const rows = useBetweenAnswers(useRemoteSessionMessages(sessionId), isAnswerRow)
  // The computer folds finished work away, and with it what the plugins are called; the phone still has the latest calls.
  const invocations = useMemo(() => collectCompanionPluginInvocations(companionPluginSourceMessages(rows)), [rows])
  // Held separately from the messages above, because a change in one of the two lists need not
  // touch the other.
  const talk = useBetweenAnswers(items, isAnswer)
  return useMemo(() => companionPluginWorkEntries(talk, invocations), [talk, invocations])
}

/** Which plugins took part in the work above, and with what. */
export function PluginsUsed({ workKey }: { workKey: string }) {
  const { colors } = useTheme()
  // The default map is empty, so a row outside the provider or without plugins draws nothing.
  const work = useContext(PluginWorkContext).get(workKey)
  if (!work) return null
  // A plugin spins only while the work runs and it has calls pending; once the work is over, the
  // puzzle piece shows in any case. Name and tools are joined with a dot, which drops out when
  // there are no tools.
  return (
    <View style={{ gap: spacing.xs, paddingTop: spacing.sm }} testID="companion.pluginsUsed">
      {withKeys(work.plugins, ({ id }) => id).map(({ key, item: { name, tools, hasPendingCalls } }) => (
        <View key={key} style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}>
          {work.running && hasPendingCalls ? (
            <Spinner size={iconSize.sm} color={colors.textTertiary} />
          ) : (
            <Puzzle aria-hidden size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
          )}
          <Text numberOfLines={1} style={{ ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary }}>
            {[name, tools.map(humanizeToolToken).join(', ')].filter(Boolean).join(' · ')}
          </Text>
        </View>
      ))}
    </View>
  )
}

/*
 * Shows a read-only list of facts about the session, gathered from the session record, the
 * conversation store, the usage hook and the active model. `SessionInfoView` turns them into rows
 * of key, value and an optional monospace flag, and `InfoRow` draws the rows that have a value.
 * Missing facts leave no gap or placeholder, since an empty value drops its row.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { appTexts, presentationDate, presentationTime } from '@/labels/presentation-text'
import { formatRemoteMoney } from '@/labels/tasks/remote-money'
import { sessionWorktreeInfo } from '@/labels/tasks/session-labels'
import { readName } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { permissionPresentation } from '@/models/pickers/permission-presentation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { monoFont, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { useRemoteSessionUsage } from '../../store/use-session-store'
import { useSessionScreen } from '../session-screen-context'
import { effortLabel } from '../settings/effort-label'
import type { ModelChoice } from '../settings/use-model-choice'

/**
 * Accepts whatever the record holds. A missing date becomes the string "undefined", which parses
 * to an invalid `Date` with a NaN time, so the result is null and the row is left out.
 */
const moment = (text: unknown) => {
  const date = new Date(String(text))
  return Number.isNaN(date.getTime()) ? null : `${presentationDate(appTexts, date)} ${presentationTime(appTexts, date)}`
}

/** What the phone knows of the task, for reading and copying. */
export function SessionInfoView({ choice: { active } }: { choice: ModelChoice }) {
  const { t } = useTranslation()
  const { place, session, conversation } = useSessionScreen()
  // Falls back to 0 while no conversation is loaded, which the changes row below treats the same
  // as no changes.
  const diffCount = useStore(conversation, (shown) => shown?.diffCount ?? 0)
  const { totalMoney } = useRemoteSessionUsage(place.sessionId)
  // Comes after the hooks, because React needs them called in the same order whether or not there
  // is a session.
  if (!session) return null
  const model = readName(session.model)
  const effort = readName(session.effort)
  // The first entry serves as React key and as the end of the translation key, so "folder" is
  // labelled by `session.info.folder`; renaming one means renaming its text. The device name uses
  // `||`, so an empty string also falls back to the name in `place`. The model row prefers the
  // active model's label over the name stored on the session. A missing permission mode is shown
  // as "ask", and a count or cost of zero hides its row.
  const rows: [key: string, value: string | null, mono?: boolean][] = [
    ['computer', session.deviceLinkDeviceName || place.deviceName],
    ['folder', readName(session.workingDir), true],
    ['worktree', sessionWorktreeInfo(session)?.path ?? null, true],
    ['agent', mobileAgentLabel(session.agentKind)],
    ['model', active?.label ?? model],
    ['effort', effort && effortLabel(t, effort, active)],
    ['permission', permissionPresentation(String(session.permissionMode ?? 'ask')).label],
    ['changes', diffCount > 0 ? String(diffCount) : null],
    ['cost', totalMoney ? formatRemoteMoney(totalMoney as never) : null],
    ['created', moment(session.createdAt)],
    ['updated', moment(session.updatedAt)],
  ]
  return (
    <View style={{ paddingTop: spacing.lg, gap: spacing.md }} testID="session.infoSheet">
      {rows.map(([key, value, mono]) =>
        value ? <InfoRow key={key} label={t(`session.info.${key}`)} value={value} mono={mono} /> : null,
      )}
    </View>
  )
}

/**
 * The value is selectable so that it can be copied, and it may wrap, while the label is held to
 * one line.
 */
export function InfoRow({ label, value, mono = false }: { label: string; value: string; mono?: boolean }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View>
      <Text numberOfLines={1} style={styles.label}>
        {label}
      </Text>
      <Text selectable style={[styles.value, mono && styles.mono]}>
        {value}
      </Text>
    </View>
  )
}

/**
 * `mono` is applied after `value` in the style array, so its footnote settings override the body
 * ones they share.
 */
const createStyles = (colors: Palette) =>
  ({
    label: { ...textStyles.footnote, color: colors.textSecondary },
    value: { ...textStyles.body, color: colors.textPrimary },
    mono: { ...textStyles.footnote, fontFamily: monoFont },
  }) as const

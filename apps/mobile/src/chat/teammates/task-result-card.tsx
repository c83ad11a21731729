/*
 * Shows the outcome of a delegated task as a card that folds open to its text, its error and its
 * files. The card takes its content from the message's meta and leaves the rendering of the text
 * to its caller. Each file row asks the computer on its own what lies at the path, and becomes a
 * link to the preview only when the verdict is a file. Until then, or with another verdict, it
 * stays a plain label.
 */
import { ChevronDown, ChevronUp, CircleAlert, FileText } from 'lucide-react-native'
import { type ReactNode, useCallback, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { BotCollaborationMeta } from 'tamber-shared/bot-groups/collaboration-meta'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readText } from '@/lib/read-record'
import { remotePathVerdictKey } from '@/sessions/rich-text/links/path-verdicts'
import { useRemotePathVerdict } from '@/sessions/rich-text/links/use-path-verdict'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Unfolding } from '@/ui/motion/unfolding'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { Text } from '@/ui/text/text'
import { TaskStatusMark } from './task-status-mark'

interface ResultProps {
  meta: BotCollaborationMeta
  deviceId: string
  /**
   * Called only for a result with text; an empty text leaves no gap for it in the card.
   */
  renderMarkdown(text: string): ReactNode
  /** It hangs under the reply that closes the turn. */
  attached?: boolean
}

/** What came of a task that a companion had handed over. */
export function CompanionTaskResultCard({ meta, deviceId, renderMarkdown, attached = false }: ResultProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const { result, toBotName, fromBotName, objective, childSessionId } = meta
  // The hooks stand above this return because React needs the same hooks in the same order on each
  // render, whether or not a result has come yet.
  if (!result) return null
  const { status, text, error, artifacts, workingDir = '' } = result
  // An empty title falls back to the objective as a missing one does, which `??` would not do.
  const title = result.title || objective
  const Arrow = isOpen ? ChevronUp : ChevronDown
  return (
    <View style={[styles.card, attached && { maxWidth: undefined }]} testID="companion.taskResult">
      <Touchable
        accessibilityState={{ expanded: isOpen }}
        onPress={() => setOpen((before) => !before)}
        style={styles.head}
      >
        <View style={{ flex: 1 }}>
          <View style={styles.line}>
            <TaskStatusMark status={status} />
            <Text numberOfLines={1} style={styles.trace}>
              {`${toBotName || fromBotName} · ${t(`groupChat.task.state.${status}`)}`}
            </Text>
          </View>
          <Text numberOfLines={2} style={styles.title}>
            {title}
          </Text>
        </View>
        <Arrow size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      </Touchable>
      <Unfolding open={isOpen}>
        <View style={styles.content}>
          {text ? renderMarkdown(text) : null}
          {error ? (
            <View style={styles.line}>
              <CircleAlert size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusError} />
              <Text selectable style={styles.error}>
                {error}
              </Text>
            </View>
          ) : null}
          {artifacts.map(({ absolutePath }) => (
            <ResultFileAction
              key={absolutePath}
              label={absolutePath.split(/[\\/]/).at(-1) || absolutePath}
              absPath={absolutePath}
              workdir={workingDir}
              childSessionId={childSessionId ?? ''}
              deviceId={deviceId}
            />
          ))}
        </View>
      </Unfolding>
    </View>
  )
}

interface FileProps {
  /**
   * The card passes the last part of the path, cut at either kind of slash: `/out/a.txt` and
   * `C:\out\a.txt` both give `a.txt`. A path that ends in a slash has an empty last part and is
   * shown whole.
   */
  label: string
  absPath: string
  workdir: string
  /** The task that made it: through it the computer lets the phone read the file. */
  childSessionId: string
  deviceId: string
}

/** One file of a result: a way to it once the computer has said that it is there. */
export function ResultFileAction({ label, absPath, workdir, childSessionId, deviceId }: FileProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const push = useGuardedPush()
  const { invoke, openLink } = useDeviceLinkOperations()
  // The verdict belongs to computer, working directory and path together. Without a device or a
  // child session there is no key, since the preview could not be addressed either.
  const key = deviceId && childSessionId ? remotePathVerdictKey(deviceId, workdir, absPath) : null
  // Memoized so that the verdict hook gets the same function from one render to the next while the
  // device and the link operations stay the same.
  const stat = useCallback(
    async (path: string) => {
      // The link is opened before the question goes out, so a row does not rely on another part of
      // the screen having done so.
      await openLink(deviceId)
      const answer = asRecord(await invoke(deviceId, 'fs:stat-path', [{ path }]))
      // An answer without a readable kind becomes an empty kind and so never equals `file`.
      return { kind: readText(answer?.kind) ?? '' }
    },
    [deviceId, invoke, openLink],
  )
  const canOpen = useRemotePathVerdict(key, absPath, stat) === 'file'
  const icon = <FileText size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  // The plain row shares its frame style with the link below, so the minimum height holds when the
  // verdict turns one into the other. Its label can be selected, as there is no press to compete
  // with.
  if (!canOpen)
    return (
      <View style={styles.file}>
        {icon}
        <Text numberOfLines={1} selectable style={styles.trace}>
          {label}
        </Text>
      </View>
    )
  // The child session goes into the route as the session, not the conversation in which the card
  // stands.
  const open = () =>
    push({ pathname: '/files/preview/[sessionId]', params: { sessionId: childSessionId, deviceId, absPath } })
  return (
    <Touchable accessibilityRole="link" onPress={open} style={styles.file} testID="companion.taskResult.file">
      {icon}
      <Text numberOfLines={1} style={styles.link}>
        {label}
      </Text>
    </Touchable>
  )
}

/**
 * Texts that sit in a row carry `flexShrink: 1`; without it React Native lets a long name or error
 * run past the edge instead of shortening or wrapping it.
 */
const createStyles = (colors: Palette) =>
  ({
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    trace: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    card: {
      alignSelf: 'stretch',
      maxWidth: 440,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    head: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 44, padding: spacing.md },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    content: {
      gap: spacing.sm,
      padding: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
    },
    error: { ...textStyles.footnote, flexShrink: 1, color: colors.statusError },
    file: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    link: { ...textStyles.bodySmall, flexShrink: 1, color: colors.textPrimary, textDecorationLine: 'underline' },
  }) as const

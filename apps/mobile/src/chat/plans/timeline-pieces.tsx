/*
 * Pieces that the conversation's timeline shows around a plan: the row that asks how a waiting
 * plan goes on, the line that marks an end, the files handed over, and the organizer's tag. They
 * keep no state of their own. The follow-up row reports presses through callbacks and learns
 * through `pending` which command is under way. Labels come from translations, and the styles at
 * the bottom are shared by all the pieces.
 */
import { File } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import type { BotGroupPlan } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { CompanionCardActions, CompanionCardButton } from '../cards/companion-card-actions'
import { BOT_GROUP_INLINE_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import type { IdentityFor } from '../faces/group-identities'
import { type BotGroupPlanFollowUp, botGroupPathBasename } from './plan-rules'

interface FollowUpProps {
  /**
   * Used for the wording of the end button alone; while it is undefined, the button speaks of a
   * plan rather than a talk.
   */
  plan: BotGroupPlan | undefined
  followUp: BotGroupPlanFollowUp
  identityFor: IdentityFor
  deviceId: string
  online: boolean
  /**
   * The command on its way, or null. 'dismiss' marks the end button as busy, and the follow-up's
   * own kind marks the other one.
   */
  pending: string | null
  /**
   * Continuing and retrying share the primary button, so one press leads to exactly one of these
   * two.
   */
  onContinue(): void
  onRetry(): void
  onEnd(): void
}

/** A plan that waits: go on with the next step, try the failed one again, or end it. */
export function BotGroupPlanFollowUpRow(props: FollowUpProps) {
  const { plan, followUp, identityFor, deviceId, online, pending } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const isRetry = followUp.kind === 'retry'
  // Each variant keeps its step under a different name. TypeScript narrows the union through the
  // constant `isRetry`, which works because `followUp` is not reassigned.
  const step = isRetry ? followUp.failed : followUp.next
  const identity = identityFor(step.botId, step.botName)
  // Serves as the test id and is compared with `pending`, so the parent has to use the same words,
  // 'retry' and 'continue', for its commands.
  const command = followUp.kind
  // A command under way disables both buttons, not just the busy one, so ending and continuing
  // can't be sent side by side. Being offline does the same.
  const isDisabled = pending !== null || !online
  // A retry names the bot whose step failed; going on shows the next bot with its avatar and, if
  // there is one, the task.
  return (
    <View style={styles.followUp} testID={`botGroup.followUpRow.${command}`}>
      {isRetry ? (
        <Text style={styles.text}>{t('groupChat.timeline.stepFailed', { name: identity.name })}</Text>
      ) : (
        <>
          <View style={styles.line}>
            <Text style={styles.text}>{t('groupChat.timeline.nextStep')}</Text>
            <BotGroupAvatar identity={identity} size={BOT_GROUP_INLINE_AVATAR_SIZE} {...{ deviceId, online }} />
            <Text numberOfLines={1} style={[styles.text, styles.name]}>
              {identity.name}
            </Text>
          </View>
          {step.task ? <Text style={styles.text}>{step.task}</Text> : null}
        </>
      )}
      <CompanionCardActions>
        <CompanionCardButton
          label={t(`groupChat.timeline.${plan?.kind === 'talk' ? 'endTalk' : 'endPlan'}`)}
          busy={pending === 'dismiss'}
          disabled={isDisabled}
          onPress={props.onEnd}
          testID="botGroup.followUp.end"
        />
        <CompanionCardButton
          primary
          label={t(`groupChat.timeline.${isRetry ? 'retryStep' : 'continuePlan'}`)}
          busy={pending === command}
          disabled={isDisabled}
          onPress={isRetry ? props.onRetry : props.onContinue}
          testID={`botGroup.followUp.${command}`}
        />
      </CompanionCardActions>
    </View>
  )
}

export function BotGroupPlanEndDivider({ stepCount }: { stepCount?: number }) {
  const { t } = useTranslation()
  // A count of 0 is treated like a missing one and gives the general wording, so the line does not
  // speak of zero steps.
  const text = stepCount
    ? t('groupChat.timeline.planDone', { count: stepCount })
    : t('groupChat.timeline.planDoneGeneric')
  return <LabelledRule text={text} testID="botGroup.planEnd" />
}

/** A line across the conversation that says what begins or ended here. */
export function LabelledRule({ text, testID }: { text: string; testID?: string }) {
  const styles = useThemedStyles(createStyles)
  // Both rules have `flex: 1` and share the width that the text leaves, which keeps the text in
  // the middle.
  return (
    <View style={styles.line} testID={testID}>
      <View style={styles.rule} />
      <Text style={styles.ruleText}>{text}</Text>
      <View style={styles.rule} />
    </View>
  )
}

/** Files on the computer that one step left to the next. */
export function BotGroupHandoffFiles({ files }: { files: readonly string[] }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Without files there is no container either, so an empty row adds no gap to the layout.
  if (files.length === 0) return null
  // Paths serve as React keys, so repeated ones are dropped first; the order of first appearance
  // stays. `a/x.txt` and `b/x.txt` remain two entries that both read `x.txt`, and a tap shows the
  // full path that tells them apart. The tap opens an alert and not the file, as that lies on the
  // computer.
  return (
    <View style={styles.files} testID="botGroup.files">
      {[...new Set(files)].map((path) => (
        <Touchable
          key={path}
          accessibilityHint={t('groupChat.files.onComputer')}
          accessibilityLabel={botGroupPathBasename(path)}
          hitSlop={6}
          onPress={() => showAlert({ title: path, message: t('groupChat.files.onComputer') })}
          style={styles.file}
          testID="botGroup.file"
        >
          <File size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          <Text numberOfLines={1} style={styles.fileName}>
            {botGroupPathBasename(path)}
          </Text>
        </Touchable>
      ))}
    </View>
  )
}

export function BotGroupOrganizerTag() {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <Text numberOfLines={1} style={styles.tag} testID="botGroup.organizerTag">
      {t('groupChat.organizer')}
    </Text>
  )
}

/**
 * `line` serves the next-step row and the labelled rule alike, so a change to it moves both. A
 * file's box ends at 228 points, and its name shrinks within that and is cut to one line.
 * `overflow: 'hidden'` on the tag lets the rounded corners clip the background of the text.
 */
const createStyles = (colors: Palette) =>
  ({
    followUp: {
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    text: { ...textStyles.bodySmall, color: colors.textSecondary },
    name: { flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    rule: { flex: 1, height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
    ruleText: { ...textStyles.caption, color: colors.textTertiary },
    files: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    file: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      minHeight: 32,
      maxWidth: 228,
      paddingHorizontal: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    fileName: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
    tag: {
      ...textStyles.caption,
      flexShrink: 0,
      overflow: 'hidden',
      paddingHorizontal: spacing.sm,
      borderRadius: radius.pill,
      color: colors.textPrimary,
      backgroundColor: colors.surfaceChip,
    },
  }) as const

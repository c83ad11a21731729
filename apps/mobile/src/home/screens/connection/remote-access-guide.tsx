/*
 * Draws a heading, a card of rows, at most one button and a closing teaser, with the reason
 * choosing rows and button. A first run gets three numbered steps and no button; disabled remote
 * access gets the last of those steps and a recheck. Offline and revoked computers are listed by
 * name, the former with a recheck, the latter with a retry. The work behind a button belongs to
 * the caller; the only state kept here is whether its promise is still pending.
 */
import { Cloud, Lock } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { type MainWindowAction, MainWindowActionButton } from '@/ui/buttons/action-button'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'

/**
 * The devices matter just for offline and accessRevoked; the other two reasons draw fixed steps
 * and ignore the list.
 */
export interface RemoteAccessGuideContext {
  reason: 'firstRun' | 'offline' | 'remoteDisabled' | 'accessRevoked'
  /** The computers that it is about. */
  devices: readonly { deviceId: string; name: string; statusDetail?: string }[]
}

/**
 * The callbacks return promises because their button stays busy until they settle. Leaving one out
 * removes its button, even when the reason calls for it.
 */
interface GuideProps {
  context: RemoteAccessGuideContext
  title: string
  copy: string
  onRecheck?: () => Promise<unknown>
  onRetryAccess?: () => Promise<unknown>
  style?: StyleProp<ViewStyle>
  testID?: string
}

/**
 * Translation keys by reason. A new reason needs an entry here and a place in the card and button
 * choices below, where a reason that is not named falls through to the device list and gets no
 * button.
 */
const SECTIONS = {
  firstRun: 'deviceLink.sectionFirstRun',
  offline: 'deviceLink.sectionOffline',
  remoteDisabled: 'deviceLink.sectionRemoteDisabled',
  accessRevoked: 'deviceLink.sectionAccessRevoked',
}

/** Why no computer can be reached, and the way to one. */
export function RemoteAccessGuide({ context, title, copy, onRecheck, onRetryAccess, style, testID }: GuideProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { reason } = context
  // Step three of a first run is also the whole instruction when remote access is disabled, so
  // both branches share it.
  const lastStep = t('deviceLink.connectStep3')
  // Step rows are keyed by their text and device rows by id, so neither may repeat within the
  // card. The dividing line belongs to the lower row: of three rows, the second and third draw
  // one.
  return (
    <View style={[styles.guide, style]} testID={testID}>
      <View style={styles.heading}>
        <Text style={styles.eyebrow}>{t('deviceLink.brandEyebrow')}</Text>
        <Text accessibilityRole="header" style={styles.title}>
          {title}
        </Text>
        <Text style={styles.copy}>{copy}</Text>
      </View>
      <View style={styles.section}>
        <Text style={styles.eyebrow}>{t(SECTIONS[reason])}</Text>
        <View style={styles.card}>
          {reason === 'firstRun' ? (
            [t('deviceLink.connectStep1'), t('deviceLink.connectStep2'), lastStep].map((text, at) => (
              <CardRow key={text} divided={at > 0} lead={<StepBadge number={at + 1} />} text={text} />
            ))
          ) : reason === 'remoteDisabled' ? (
            <CardRow text={lastStep} />
          ) : (
            context.devices.map(({ deviceId, name, statusDetail }, at) => (
              <CardRow
                key={deviceId}
                divided={at > 0}
                lead={
                  reason === 'accessRevoked' ? (
                    <Lock size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
                  ) : (
                    <StatusDot tone="off" />
                  )
                }
                text={name}
                lines={1}
                detail={statusDetail}
                testID={`home.remoteGuide.device.${deviceId}`}
              />
            ))
          )}
        </View>
      </View>
      {reason === 'accessRevoked' && onRetryAccess ? (
        <BusyButton
          action={{ label: t('deviceLink.retryAccess'), tone: 'primary', testID: 'home.remoteGuide.retryAccess' }}
          run={onRetryAccess}
        />
      ) : null}
      {(reason === 'offline' || reason === 'remoteDisabled') && onRecheck ? (
        <BusyButton action={{ label: t('deviceLink.recheck'), testID: 'home.remoteGuide.recheck' }} run={onRecheck} />
      ) : null}
      <View style={styles.teaser}>
        <Cloud size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        <View style={styles.teaserTexts}>
          <Text style={styles.teaserTitle}>{t('deviceLink.cloudTeaserTitle')}</Text>
          <Text style={styles.teaserCopy}>{t('deviceLink.cloudTeaserCopy')}</Text>
        </View>
      </View>
    </View>
  )
}

/**
 * Each use has its own busy flag. Because busy and onPress come after the spread, values passed in
 * for them are overridden.
 */
function BusyButton({ action, run }: { action: MainWindowAction; run: () => Promise<unknown> }) {
  const [busy, setBusy] = useState(false)
  const press = () => {
    // Set before the call and cleared in finally, so a rejected promise does not leave the button
    // busy.
    setBusy(true)
    void run().finally(() => setBusy(false))
  }
  return <MainWindowActionButton action={{ ...action, busy, onPress: press }} />
}

function StepBadge({ number }: { number: number }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.badge}>
      <Text style={styles.badgeText}>{number}</Text>
    </View>
  )
}

interface CardRowProps {
  lead?: ReactNode
  text: string
  /**
   * Without a limit the text wraps, as the steps do; device names pass 1 and are cut instead.
   */
  lines?: number
  /**
   * An empty string counts as no detail.
   */
  detail?: string
  divided?: boolean
  testID?: string
}

function CardRow({ lead, text, lines, detail, divided = false, testID }: CardRowProps) {
  const styles = useThemedStyles(createStyles)
  // When divided is false, the style array holds a false, which React Native skips.
  return (
    <View style={[styles.row, divided && styles.divided]} testID={testID}>
      {lead}
      <Text numberOfLines={lines} style={styles.rowText}>
        {text}
      </Text>
      {detail ? (
        <Text numberOfLines={1} style={styles.rowDetail}>
          {detail}
        </Text>
      ) : null}
    </View>
  )
}

/**
 * Shared by the guide, the badge and the row. In a row the text has flex 1 and minWidth 0 and so
 * gives way, while the detail does not shrink but stops at half the width: a long computer name is
 * cut in favour of its status.
 */
const createStyles = (colors: Palette) =>
  ({
    guide: { gap: spacing.xl, padding: spacing.lg },
    heading: { gap: spacing.sm },
    eyebrow: {
      ...textStyles.caption,
      fontWeight: fontWeight.semibold,
      letterSpacing: 0.5,
      textTransform: 'uppercase',
      color: colors.textTertiary,
    },
    title: { ...textStyles.largeTitle, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    copy: { ...textStyles.bodyRelaxed, color: colors.textSecondary },
    section: { gap: spacing.sm },
    card: {
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceElevated,
      paddingHorizontal: spacing.lg,
    },
    row: { minHeight: 56, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.sm },
    divided: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    rowText: { ...textStyles.body, flex: 1, minWidth: 0, color: colors.textPrimary },
    rowDetail: { ...textStyles.footnote, flexShrink: 0, maxWidth: '50%', color: colors.textSecondary },
    badge: {
      width: 28,
      height: 28,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    badgeText: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    teaser: { flexDirection: 'row', gap: spacing.md, paddingHorizontal: spacing.lg },
    teaserTexts: { flex: 1, minWidth: 0 },
    teaserTitle: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    teaserCopy: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const

/*
 * Renders a row with a status dot, a title, a hint and, at its end, a sync button, a progress sign
 * or nothing. ConnectionBanner waits until useConnectionRowShown says yes and then lays
 * ConnectionRow over the screen; ConnectionRow has no such gate, so whoever renders it directly
 * decides when it appears. Wording, tone and ending all come from resolveConnectionBanner, fed
 * with the props and the local network status. The one state kept here is whether the row is
 * unfolded.
 */
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { type Density, MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { ConnectionNoticeOverlay } from '@/ui/notices/connection-notice'
import { useDelayedConnectionNotice } from '@/ui/notices/connection-notice-delay'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'
import { useLocalNetworkStatus } from '../provider/device-status-hooks'
import {
  type ConnectionBannerInput,
  type ConnectionTrouble,
  isConnectionTroubled,
  resolveConnectionBanner,
} from './connection-banner-state'
import { ConnectionRecoveryProgress } from './connection-recovery-progress'

/**
 * Extends the resolver's input, so the whole props object can be handed to the hooks and to
 * resolveConnectionBanner without picking fields.
 */
interface BannerProps extends ConnectionBannerInput {
  /** A sync that this screen asked for is running. */
  loading?: boolean
  onSync?: () => void
  density?: Density
  variant?: 'bar' | 'inline'
}

/**
 * Answers for this very render, without any delay; useConnectionRowShown adds the waiting.
 */
export const useShowConnectionBanner = (trouble: ConnectionTrouble): boolean =>
  isConnectionTroubled(trouble, useLocalNetworkStatus())

/** The trouble has lasted long enough to be told. */
export function useConnectionRowShown(input: ConnectionBannerInput): boolean {
  // Called on its own line, not behind the `||` below: there it would be skipped whenever
  // cachedOnly is true, and the order of hooks would change between renders.
  const isTroubled = useShowConnectionBanner(input)
  return useDelayedConnectionNotice(input.cachedOnly || isTroubled)
}

/** Tells of a connection that stays in trouble, over the content of the screen. */
export function ConnectionBanner(props: BannerProps) {
  // The row's own hooks live in ConnectionRow, so returning early here skips none of them. Hiding
  // the banner unmounts the row, which is why it comes back folded.
  if (!useConnectionRowShown(props)) return null
  return (
    <ConnectionNoticeOverlay>
      <ConnectionRow {...props} />
    </ConnectionNoticeOverlay>
  )
}

/** One line, which a tap unfolds to all that there is to say. */
export function ConnectionRow(props: BannerProps) {
  const { loading = false, density = 'default', variant = 'bar', onSync } = props
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { title, hint, tone, pulsing, failed, end } = resolveConnectionBanner(props, useLocalNetworkStatus())
  const isCompact = density === 'compact'
  const [isWhole, setWhole] = useState(false)
  // The short label is for the eye alone: a screen reader gets the full wording in both densities.
  // While loading, the button is disabled as well as busy, so a second tap can't ask for another
  // sync.
  const action = {
    label: t(isCompact ? 'deviceLink.syncShort' : 'deviceLink.resync'),
    accessibilityLabel: t(loading ? 'deviceLink.resyncing' : 'deviceLink.resync'),
    ...{ busy: loading, disabled: loading, onPress: onSync, testID: 'connection.syncButton' },
  }
  // Later styles win, so a row both inline and compact is at least 36 high, not 42 or 48. Folded,
  // a failed row still gives its hint two lines; in compact density the hint shares the title's
  // single line.
  return (
    <View
      accessibilityLiveRegion="polite"
      testID="connection.banner"
      style={[styles.row, variant === 'inline' && styles.inline, isCompact && styles.compact, failed && styles.failed]}
    >
      <StatusDot tone={tone} pulsing={pulsing} />
      <Touchable
        accessibilityState={{ expanded: isWhole }}
        hitSlop={spacing.sm}
        onPress={() => setWhole(!isWhole)}
        style={styles.texts}
        testID="connection.readWhole"
      >
        <Text numberOfLines={isWhole ? undefined : 1} style={styles.title} testID="connection.title">
          {title}
          {isCompact ? <Text style={styles.hint}>{` · ${hint}`}</Text> : null}
        </Text>
        {isCompact ? null : (
          <Text numberOfLines={isWhole ? undefined : failed ? 2 : 1} style={styles.hint} testID="connection.copy">
            {hint}
          </Text>
        )}
      </Touchable>
      {end === 'sync' ? <MainWindowActionButton action={action} density="compact" /> : null}
      {end === 'progress' ? <ConnectionRecoveryProgress /> : null}
    </View>
  )
}

/**
 * `as const` keeps values such as 'row' as literal types instead of widening them to string.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      minHeight: 48,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.xs,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    inline: { minHeight: 42 },
    compact: { minHeight: 36 },
    failed: { borderColor: colors.statusError },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    hint: { ...textStyles.footnote, fontWeight: fontWeight.regular, color: colors.textSecondary },
  }) as const

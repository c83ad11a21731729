/*
 * Lists a task's pull requests as links in its menu, each with its number, state and any merge
 * conflict. Opening the menu expires the cached entry, and the hook then supplies one main pull
 * request with possible additional ones, which are drawn alike. Each link looks after its own
 * opening and shows its own failure.
 */
import { useLayoutEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { openUrl } from '@/platform/device/links'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import { prStatusVisual } from '../../conversation-view/pr-status-visual'
import { expireHomeSessionPr, homeSessionPrCacheKey } from '../../pull-requests/home-session-pr-cache'
import { sessionPrUrl } from '../../pull-requests/pr-address'
import { prNumberLabel } from '../../pull-requests/pr-status'
import type { PrWithStatus } from '../../pull-requests/session-pull-requests'
import { useHomeSessionPr } from '../../pull-requests/use-home-session-pr'

interface PrLinksProps {
  deviceId: string
  sessionId: string
  updatedAt: unknown
  visible: boolean
}

/** The pull requests that came out of a task. */
export function SessionMenuPrLinks({ deviceId, sessionId, updatedAt, visible }: PrLinksProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { accountGeneration } = useAuth()
  // The account generation is part of the key, so an entry from one generation isn't expired under
  // another.
  const key = homeSessionPrCacheKey(accountGeneration, deviceId, sessionId, true)
  // Who opens the menu wants to see how things stand now.
  useLayoutEffect(() => {
    // Runs on each opening, and again if the key changes while the menu is open. As a layout
    // effect it comes before the ordinary effects of the same commit.
    if (visible) expireHomeSessionPr(key)
  }, [visible, key])
  const info = useHomeSessionPr(deviceId, sessionId, visible, updatedAt, true, true)
  // Without a pull request the whole group is left out, so no heading stands over an empty list.
  if (!info) return null
  // The main pull request comes first and the additional ones follow in the order given; a missing
  // list counts as empty.
  return (
    <ContextSheetGroup label={t('session.githubPrs.title')}>
      <View style={styles.links} testID="session.menuPrLinks">
        {[info, ...(info.additional ?? [])].map((entry) => (
          <PrLink key={`${deviceId}:${sessionId}:${entry.ref.id}`} pr={entry.ref} status={entry.status} />
        ))}
      </View>
    </ContextSheetGroup>
  )
}

/**
 * Holds the failure for one link, so that a link that doesn't open leaves the others unmarked.
 */
function PrLink({ pr, status }: { pr: PrWithStatus['ref']; status: PrWithStatus['status'] }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [failed, setFailed] = useState(false)
  // A status that is missing and one that could not be read are treated alike: the link stays
  // usable, and its text says that the status is unavailable.
  const known = status?.ok ? status : null
  const { Icon, color } = prStatusVisual(known?.status, colors, known?.conflicts)
  const label = `${pr.owner}/${pr.repo} ${prNumberLabel(pr)}`
  // A conflict is put in words just for an open or draft pull request. A merged one with conflicts
  // set to true shows its state alone.
  const hasConflict = known?.conflicts === true && (known.status === 'open' || known.status === 'draft')
  const state = t(known ? `session.githubPrs.status.${known.status}` : 'session.githubPrs.statusUnavailable')
  const detail = hasConflict ? `${state} · ${t('plugins.prStatus.mergeConflict')}` : state
  // An empty address counts as a failure at once and openUrl isn't called. Otherwise the message
  // of an earlier try is cleared first, and comes back if opening is rejected.
  const open = () => {
    const url = sessionPrUrl(pr)
    setFailed(url === '')
    if (url) openUrl(url).catch(() => setFailed(true))
  }
  return (
    <View style={styles.entry}>
      <Touchable
        accessibilityRole="link"
        accessibilityLabel={`${label} · ${detail}`}
        onPress={open}
        style={styles.link}
        testID={`session.menuPr.${pr.id}`}
      >
        <Icon size={iconSize.md} strokeWidth={iconStroke.regular} color={color} />
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.label}>
            {label}
          </Text>
          <Text numberOfLines={1} style={styles.detail}>
            {detail}
          </Text>
        </View>
      </Touchable>
      {failed ? (
        <Text accessibilityRole="alert" style={styles.failure}>
          {t('devices.glance.openFailed')}
        </Text>
      ) : null}
    </View>
  )
}

/**
 * "as const" keeps values such as 'row' and 'wrap' as literal types, which React Native's style
 * types ask for; as plain strings they would not fit. The full maxWidth together with flexShrink
 * lets a long repository name be cut to one line instead of widening the entry.
 */
const createStyles = (colors: Palette) =>
  ({
    links: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, paddingTop: spacing.xs },
    entry: { maxWidth: '100%', gap: spacing.xs },
    link: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      minHeight: 44,
      paddingVertical: spacing.sm,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    texts: { flexShrink: 1 },
    label: { ...textStyles.footnote, color: colors.textPrimary },
    detail: { ...textStyles.caption, color: colors.textSecondary },
    failure: { ...textStyles.caption, color: colors.errorText },
  }) as const

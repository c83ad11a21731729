/*
 * Explains an empty home and offers a way on where there is one. `HomeEmpty` covers a home that
 * has been read but shows nothing, because of filters, missing remote access or a lack of tasks,
 * and `HomeUnavailable` covers failed reads. Apart from the guide, all of them share one panel
 * with a title, a text and an optional button.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import type { HomeSyncState } from '../../data/sync/home-sync-state'
import { HomeRemoteAccessGuide } from '../connection/home-remote-access-guide'

/**
 * Each callback serves one placeholder: resetting belongs to `filtered` and refreshing to `guide`.
 * The third placeholder has no button.
 */
interface EmptyProps {
  home: MobileHomePresentation
  placeholder: 'filtered' | 'guide' | 'noTasks'
  onResetFilters(): void
  onRefresh(): Promise<void>
}

/** Why nothing is listed, and the next step out of it. */
export function HomeEmpty({ home, placeholder, onResetFilters, onRefresh }: EmptyProps) {
  const { t } = useTranslation()
  const { emptyKind, emptyTitle, emptyCopy, primaryDevice } = home
  // The placeholder is decided by the caller and goes before `emptyKind`, so a filtered list
  // offers the reset even if the computer has no tasks.
  if (placeholder === 'filtered') {
    const label = t('devices.list.menu.resetFilters')
    return (
      <Panel title={t('devices.presentation.home.empty.search.title')} copy={t('devices.list.empty.filtered')}>
        <Action label={label} onPress={onResetFilters} testID="home.resetFilters" />
      </Panel>
    )
  }
  if (placeholder === 'guide') {
    return (
      <View testID="home.empty">
        <HomeRemoteAccessGuide home={home} onRefresh={onRefresh} />
      </View>
    )
  }
  // The remaining case can still have several causes. Just for `noTasks` does the panel use its
  // own text and name the connected computer; for the others the presentation brings the text
  // along.
  const hasNoTasks = emptyKind === 'noTasks'
  return (
    <Panel
      title={emptyTitle}
      copy={hasNoTasks ? t('home.empty.noTasksCopy') : emptyCopy}
      connected={hasNoTasks ? primaryDevice?.label : undefined}
    />
  )
}

/** Nothing is known, and the computers or the service did not answer. */
export function HomeUnavailable({ failure, onRetry }: { failure: HomeSyncState['failure']; onRetry(): void }) {
  const { t } = useTranslation()
  // A failure is either one message for the whole read, a list with one error per entry, or
  // nothing. All three become a list of messages, which is empty for the last.
  const reasons = typeof failure === 'string' ? [failure] : (failure ?? []).map(({ error }) => error)
  // Duplicates are removed after the wording, not before, because different errors can read the
  // same. Three failures of which two share a sentence give two lines.
  return (
    <Panel title={t('home.empty.failed')} copy={[...new Set(reasons.map(humanizeRemoteError))].join('\n')}>
      <Action label={t('home.empty.checkAgain')} onPress={onRetry} testID="home.checkAgain" />
    </Panel>
  )
}

interface PanelProps {
  title: string
  copy: string
  /**
   * Without a name, or with an empty one, the line with the dot is left out.
   */
  connected?: string
  children?: ReactNode
}

/**
 * The test id is the same one the guide carries, so a test finds the empty home by it whichever
 * form is drawn.
 */
function Panel({ title, copy, connected, children }: PanelProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View style={styles.panel} testID="home.empty">
      {connected ? (
        <View style={styles.connected}>
          <StatusDot tone="ready" />
          <Text numberOfLines={1} style={styles.note}>
            {t('home.empty.connected', { name: connected })}
          </Text>
        </View>
      ) : null}
      <Text accessibilityRole="header" style={styles.title}>
        {title}
      </Text>
      <Text style={styles.copy}>{copy}</Text>
      {children}
    </View>
  )
}

/**
 * A column stretches its children by default, and aligning to the start keeps the button as wide
 * as its label needs.
 */
function Action({ label, onPress, testID }: { label: string; onPress(): void; testID: string }) {
  return (
    <MainWindowActionButton style={{ alignSelf: 'flex-start' }} action={{ label, onPress, testID, tone: 'primary' }} />
  )
}

/**
 * The note may shrink, so a long computer name is cut off at one line and does not run past the
 * edge of the row.
 */
const createStyles = (colors: Palette) =>
  ({
    panel: { gap: spacing.sm, padding: spacing.lg, paddingTop: spacing.xxl },
    connected: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, marginBottom: spacing.sm },
    note: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    title: { ...textStyles.headline, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    copy: { ...textStyles.bodySmall, color: colors.textSecondary, marginBottom: spacing.lg },
  }) as const

/*
 * Shows installed plugins and, below them, what each computer could still install, in one
 * searchable list. Rows, hosts and managements are flattened into a single array of entries, and
 * draw turns each entry into its component by its kind. Only the search text is state here;
 * opening, installing and refreshing are passed up to the parent.
 */
import { type ReactElement, useMemo, useState } from 'react'
import { FlatList, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { MarketItem } from 'tamber-shared/plugin-records/management'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'
import type { PluginManagement } from '../../management/use-plugin-management'
import { ManagementOutcome } from '../management/management-outcome'
import { OfferRow, PluginRow } from './plugin-row'

/** With more than this, finding one takes a search. */
const MANY = 8

/**
 * Headings and offers carry their host and management along, so draw needs no further lookup.
 */
type Entry =
  | { kind: 'plugin'; key: string; row: RemoteCollectionRow }
  | { kind: 'heading'; key: string; host: RemoteResourceTarget; management: PluginManagement }
  | { kind: 'offer'; key: string; host: RemoteResourceTarget; item: MarketItem; management: PluginManagement }

export interface PluginListProps {
  rows: readonly RemoteCollectionRow[]
  hosts: readonly RemoteResourceTarget[]
  /**
   * Device ids. They decide whether installed rows count as online; offers go by the online flag
   * of their own management state.
   */
  reachable: readonly string[]
  /**
   * Keyed by device id. A computer without an entry here shows no offers.
   */
  managements: Readonly<Record<string, PluginManagement>>
  /** The computers have been asked. */
  isSettled: boolean
  /**
   * Takes the place of the hint in an empty list, and only once the computers have been asked and
   * nothing is being searched for.
   */
  error: string | null
  selectedKey?: string
  refreshing: boolean
  onRefresh: () => void
  onOpen: (row: RemoteCollectionRow) => void
  onDetails: (row: RemoteCollectionRow) => void
  onInstall: (host: RemoteResourceTarget, item: MarketItem) => void
}

/** What is installed on the computers, and below it what each of them could have. */
export function PluginList(props: PluginListProps) {
  const { rows, hosts, reachable, managements, isSettled, selectedKey } = props
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { bottom } = useSafeAreaInsets()
  const [query, setQuery] = useState('')
  // With a single computer its name would tell nothing, so rows and headings leave it out.
  const showsComputer = hosts.length > 1
  const entries = useMemo((): Entry[] => {
    const wanted = query.trim().toLocaleLowerCase()
    // True if any of the texts contains the search, regardless of case. An empty search is
    // contained in every text, so it lets all entries through.
    const fits = (...texts: unknown[]) =>
      texts.some((text) => resolveRemoteText(text, language).toLocaleLowerCase().includes(wanted))
    // Installed plugins can also be found by the name of their computer; offers only by name and
    // description.
    const installed = rows
      .filter(({ item, host }) => fits(item.display.title, item.display.preview, host.deviceName))
      .map((row) => ({ kind: 'plugin' as const, key: row.key, row }))
    const offered = hosts.flatMap((host): Entry[] => {
      const management = managements[host.deviceId]
      const items = management?.state?.snapshot?.market.items.filter(
        ({ installState, name, description }) => installState === 'not-installed' && fits(name, description),
      )
      // The heading also carries the outcome of an operation, so it stays without any offers below
      // it unless the outcome is idle. With no matching items, "running" leaves the heading alone
      // in the list and "idle" leaves nothing.
      if (!management || !items || (items.length === 0 && management.state?.outcome === 'idle')) return []
      // Two computers can offer the same plugin, so the device id is part of the key. The leading
      // word keeps offers and headings apart.
      const rowsOf = items.map((item) => ({
        ...{ kind: 'offer' as const, key: `offer ${host.deviceId} ${item.pluginId}` },
        ...{ host, item, management },
      }))
      return [{ kind: 'heading', key: `heading ${host.deviceId}`, host, management }, ...rowsOf]
    })
    return [...installed, ...offered]
  }, [rows, hosts, managements, query, language])

  const draw = (entry: Entry): ReactElement => {
    if (entry.kind === 'plugin')
      return (
        <PluginRow
          row={entry.row}
          online={reachable.includes(entry.row.host.deviceId)}
          showsComputer={showsComputer}
          selected={entry.key === selectedKey}
          onOpen={props.onOpen}
          onDetails={props.onDetails}
        />
      )
    const { host, management } = entry
    if (entry.kind === 'heading')
      return (
        <View style={styles.heading}>
          <Text accessibilityRole="header" style={styles.headingText}>
            {showsComputer ? t('plugins.offersOn', { name: host.deviceName }) : t('plugins.offers')}
          </Text>
          <ManagementOutcome {...management} />
        </View>
      )
    const { state } = management
    // While one operation on this computer is unsettled, all its offers are disabled; those of
    // other computers are not. A state that hasn't arrived isn't online, so it disables them as
    // well.
    const isAtWork = state?.busy === true || ['running', 'confirmation', 'unknown'].includes(state?.outcome ?? '')
    return (
      <OfferRow
        name={entry.item.name}
        about={entry.item.description}
        busy={false}
        disabled={isAtWork || state?.online !== true}
        onInstall={() => props.onInstall(host, entry.item)}
        testID={`plugins.offer.${entry.item.wispId}`}
      />
    )
  }
  // The search field depends on the unfiltered number of installed rows: nine show it and eight
  // don't, and typing can't make it vanish. Offers don't count towards it. Handled taps persist,
  // so a row can be pressed while the keyboard is open. Until the computers have been asked, an
  // empty list shows a placeholder instead of claiming that there are no plugins.
  return (
    <FlatList
      data={entries}
      keyExtractor={({ key }) => key}
      renderItem={({ item }) => <RowBoundary of={item}>{draw(item)}</RowBoundary>}
      refreshing={props.refreshing}
      onRefresh={props.onRefresh}
      keyboardShouldPersistTaps="handled"
      contentContainerStyle={{ paddingVertical: spacing.sm, paddingBottom: bottom + spacing.xl }}
      ListHeaderComponent={
        rows.length > MANY ? (
          <SearchField
            label={t('plugins.search')}
            value={query}
            onChange={setQuery}
            style={styles.search}
            testID="plugins.search"
          />
        ) : undefined
      }
      ListEmptyComponent={
        isSettled ? (
          <MainWindowEmptyState
            centered
            title={t(query ? 'plugins.noMatches' : 'plugins.empty')}
            copy={query ? undefined : (props.error ?? t('plugins.emptyHint'))}
            testID="plugins.empty"
          />
        ) : (
          <RemoteListSyncingPlaceholder />
        )
      }
      testID="plugins.list"
    />
  )
}

const createStyles = (colors: Palette) =>
  ({
    heading: { gap: spacing.sm, paddingHorizontal: spacing.lg, paddingTop: spacing.xl, paddingBottom: spacing.xs },
    headingText: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textSecondary },
    search: { marginHorizontal: spacing.lg, marginBottom: spacing.sm },
  }) as const

/*
 * Shows the computers in two groups, online ones first, inside one scroll view that can be pulled
 * to refresh. The rows are split by a memoized helper, and each one is given the same handlers,
 * busy flag and swipe registry. Longer offline groups start shortened, with a last line that
 * unfolds or folds them.
 */
import { useMemo, useState } from 'react'
import { RefreshControl, ScrollView } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { DeviceListItem } from '@/device-link/devices/device-list-items'
import { useTranslation } from '@/i18n/use-translation'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import { createSwipeRowRegistry } from '@/sessions/store/lists/session-row-actions'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import {
  buildDeviceManagementSections,
  DEVICE_MANAGEMENT_OFFLINE_PREVIEW_COUNT,
  visibleOfflineDeviceRows,
} from './device-management-sections'
import { DeviceRow, type DeviceRowHandlers } from './device-row'
import { deviceScreenContent } from './device-screen-content'

interface ListProps extends DeviceRowHandlers {
  rows: readonly DeviceListItem[]
  /**
   * Passed on to the rows, where it holds back renaming and removing but not opening.
   */
  busy: boolean
  onRefresh(): Promise<void>
}

export function DeviceManagementList({ rows, busy, onRefresh, ...handlers }: ListProps) {
  const { t } = useTranslation()
  const { bottom } = useSafeAreaInsets()
  // Created once by the state initializer and kept for the life of the list. All rows must share
  // this one registry, because the scroll handler uses it to close whichever row stands open.
  const [registry] = useState(createSwipeRowRegistry)
  const [pulling, setPulling] = useState(false)
  // With 5 offline computers the folded group shows 3 rows and a toggle whose label counts all 5;
  // with 3 or fewer there is no toggle.
  const [expanded, setExpanded] = useState(false)
  const { online, offline } = useMemo(() => buildDeviceManagementSections(rows), [rows])
  // Taken from all rows, also those folded away, so the names shown don't depend on what is
  // unfolded.
  const directory = rows.map(({ device }) => device)
  const rowOf = (row: DeviceListItem) => {
    const { deviceId, name } = row.device
    const shownName = deviceDisplayName(deviceId, name, directory)
    return (
      <RowBoundary key={deviceId} of={row}>
        <DeviceRow row={row} name={shownName} busy={busy} registry={registry} {...handlers} />
      </RowBoundary>
    )
  }
  // The spinner has its own flag, so loading that nobody pulled for doesn't show it. It stays
  // until the promise of onRefresh resolves.
  const pull = async () => {
    setPulling(true)
    await onRefresh()
    setPulling(false)
  }
  return (
    <ScrollView
      style={[verticalScrollStyle, { flex: 1 }]}
      contentContainerStyle={[deviceScreenContent, { paddingBottom: bottom + deviceScreenContent.gap }]}
      onScrollBeginDrag={() => registry.closeOpenRow()}
      refreshControl={<RefreshControl refreshing={pulling} onRefresh={() => void pull()} />}
      testID="deviceManagement.list"
    >
      {online.length > 0 ? (
        <SettingsGroup title={t('devices.management.availableSection')}>{online.map(rowOf)}</SettingsGroup>
      ) : null}
      {offline.length > 0 ? (
        <SettingsGroup title={t('devices.management.offlineSection')}>
          {visibleOfflineDeviceRows(offline, expanded).map(rowOf)}
          {offline.length > DEVICE_MANAGEMENT_OFFLINE_PREVIEW_COUNT ? (
            <ActionInfoRow
              key="toggle"
              chevron={false}
              expanded={expanded}
              label={
                expanded
                  ? t('devices.management.showFewerOffline')
                  : t('devices.management.showAllOffline', { count: offline.length })
              }
              onPress={() => setExpanded(!expanded)}
              testID="deviceManagement.toggleOffline"
            />
          ) : null}
        </SettingsGroup>
      ) : null}
    </ScrollView>
  )
}

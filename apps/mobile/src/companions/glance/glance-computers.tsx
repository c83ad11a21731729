/*
 * Lists where a companion lives: its present computer first and, for the default companion, the
 * other ones behind a fold, those online before those offline. The remembered rows tell which
 * computers there are, and the device link tells which can be reached now. Pressing one that is
 * online hands its row to the parent. A companion with a cloud home gets a row for switching
 * instead of the list.
 */
import { Check, Monitor } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { DEFAULT_TEAMMATE_ID } from '@/labels/tasks/teammate-task'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { remoteResourceConnectionState } from '@/resources/remote-host-state'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { FoldRow, GLANCE_ICON_SIZE, Row, Section } from './glance-rows'
import { useRememberedCompanions } from './remembered-companions'

interface ComputersProps {
  botId: string
  deviceId: string
  deviceName: string
  online: boolean
  cloudHome: boolean
  onOpenZephyn(row: RemoteCollectionRow): void
  onSwitchHome(): void
}

/** Where a companion lives. The default one lives on several computers. */
export function Computers(props: ComputersProps) {
  const { botId, deviceId, deviceName, online, cloudHome, onOpenZephyn, onSwitchHome } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { rows } = useRememberedCompanions()
  const [isOpen, setOpen] = useState(false)
  // With a cloud home it counts as living in one place, so `others` is empty. The fold and the row
  // for switching therefore never show together.
  const isEverywhere = botId === DEFAULT_TEAMMATE_ID && !cloudHome
  // The present computer is left out because it has a row of its own at the top.
  const others = rows.filter(
    ({ host, item }) => isEverywhere && item.ref.id === DEFAULT_TEAMMATE_ID && host.deviceId !== deviceId,
  )
  // Runs parallel to `others`: the state at index 1 belongs to the second row. Anything but a
  // plain `true` counts as not connected.
  const within = useDeviceLinkState(({ status, getPresenceAvailability }) =>
    others.map(({ host }) => remoteResourceConnectionState(status, getPresenceAvailability(host.deviceId)) === true),
  )
  // Finds the row by identity, so it has to be one of `others` from this same render; a copy would
  // give index -1 and count as offline.
  const isOnline = (row: RemoteCollectionRow) => within[others.indexOf(row)] === true
  // The online and offline rows are two passes over the same list, which keeps the remembered
  // order within each. Offline ones have no `onPress`, so they can be read but not opened. The
  // fold's label counts both kinds, for example "(3)" for one online and two offline.
  return (
    <Section label={t('devices.glance.computers')}>
      <Row
        icon={<Computer online={online} />}
        title={deviceName}
        meta={t(online ? 'devices.glance.runningHere' : 'devices.glance.offline')}
        trailing={<Check size={iconSize.md} strokeWidth={iconStroke.medium} color={colors.textSecondary} />}
        testID="companion.glance.computer.current"
      />
      {isOpen &&
        others
          .filter(isOnline)
          .map((row) => (
            <Row
              key={row.key}
              icon={<Computer online />}
              title={row.host.deviceName}
              meta={t('devices.glance.online')}
              onPress={() => onOpenZephyn(row)}
              testID={`companion.glance.computer.${row.host.deviceId}`}
            />
          ))}
      {isOpen &&
        others
          .filter((row) => !isOnline(row))
          .map((row) => (
            <Row
              key={row.key}
              muted
              icon={<Computer dimmed />}
              title={row.host.deviceName}
              meta={t('devices.glance.offline')}
            />
          ))}
      {others.length > 0 ? (
        <FoldRow
          inset
          label={isOpen ? t('devices.glance.showLess') : `${t('devices.glance.showMore')} (${others.length})`}
          open={isOpen}
          onPress={() => setOpen(!isOpen)}
          testID="companion.glance.computer.more"
        />
      ) : null}
      {cloudHome && online ? (
        <Row
          icon={null}
          title={t('devices.cloudCompanion.switchAction')}
          trailing={<Chevron direction="down" />}
          onPress={onSwitchHome}
          testID="companion.glance.computer.switch"
        />
      ) : null}
    </Section>
  )
}

/**
 * Draws the monitor icon, with a dot at its corner when online. The dot is 12 wide with a border
 * of 2 in the sheet's own colour, which leaves 8 of green or whatever `statusReady` is and sets it
 * apart from the icon. Both options are off unless given.
 */
function Computer({ online = false, dimmed = false }: { online?: boolean; dimmed?: boolean }) {
  const { colors } = useTheme()
  return (
    <View style={{ opacity: dimmed ? 0.45 : 1 }}>
      <Monitor size={GLANCE_ICON_SIZE} strokeWidth={iconStroke.thin} color={colors.textSecondary} />
      {online ? (
        <View
          style={{
            ...{ position: 'absolute', right: -2, bottom: -2, width: 12, height: 12, borderRadius: 6 },
            ...{ borderWidth: 2, borderColor: colors.sheetActionSurface, backgroundColor: colors.statusReady },
          }}
        />
      ) : null}
    </View>
  )
}

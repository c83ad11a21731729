import { useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { groupBy } from '@/lib/group-by'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { TeammateRow } from './teammate-row'
import type { HostConnection } from './use-teammate-status'

interface SheetProps {
  rows: readonly RemoteCollectionRow[]
  connectionState: HostConnection
  visible: boolean
  onClose(): void
  onOpen(row: RemoteCollectionRow): void
}

/** All teammates, with what each said or does. */
export function TeammatesSheet({ rows, connectionState, visible, onClose, onOpen }: SheetProps) {
  const { t, language } = useTranslation()
  const chosen = useRef<RemoteCollectionRow | null>(null)
  const nameOf = ({ item }: RemoteCollectionRow) =>
    resolveRemoteText(item.display.title, language).normalize('NFKC').toLocaleLowerCase(language)
  const namesakes = groupBy(rows, nameOf)
  const hosts = rows.map(({ host }) => ({ deviceId: host.deviceId, name: host.deviceName }))
  return (
    <CompanionSheet
      visible={visible}
      title={t('devices.list.menu.teammates')}
      onClose={onClose}
      onClosed={() => {
        const row = chosen.current
        chosen.current = null
        if (row) onOpen(row)
      }}
      testID="home.teammates"
    >
      <ContextSheetGroup>
        {rows.map((row) => {
          const { deviceId, deviceName } = row.host
          const isAmbiguous = (namesakes.get(nameOf(row))?.length ?? 0) > 1
          return (
            <RowBoundary key={row.key} of={row}>
              <TeammateRow
                row={row}
                connectionState={connectionState}
                device={isAmbiguous ? deviceDisplayName(deviceId, deviceName, hosts) : undefined}
                onPress={() => {
                  chosen.current = row
                  onClose()
                }}
              />
            </RowBoundary>
          )
        })}
      </ContextSheetGroup>
    </CompanionSheet>
  )
}

import { useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { groupBy } from '@/lib/group-by'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { GroupListRow } from './group-entries'
import type { TeammateEntry } from './teammate-entries'
import { TeammateRow } from './teammate-row'
import type { HostConnection } from './use-teammate-status'

interface SheetProps {
  entries: readonly TeammateEntry[]
  connectionState: HostConnection
  /** Of a group's computer. */
  isOnline(host: RemoteResourceTarget): boolean
  visible: boolean
  onClose(): void
  onOpen(entry: TeammateEntry): void
}

/** All teammates and groups, with what each said or does. */
export function TeammatesSheet({ entries, connectionState, isOnline, visible, onClose, onOpen }: SheetProps) {
  const { t, language } = useTranslation()
  const chosen = useRef<TeammateEntry | null>(null)
  const nameOf = ({ item }: RemoteCollectionRow) =>
    resolveRemoteText(item.display.title, language).normalize('NFKC').toLocaleLowerCase(language)
  const rows = entries.flatMap(({ kind, row }) => (kind === 'bot' ? [row] : []))
  const namesakes = groupBy(rows, nameOf)
  const hosts = rows.map(({ host }) => ({ deviceId: host.deviceId, name: host.deviceName }))
  return (
    <CompanionSheet
      visible={visible}
      title={t('devices.list.menu.teammates')}
      onClose={onClose}
      onClosed={() => {
        const entry = chosen.current
        chosen.current = null
        if (entry) onOpen(entry)
      }}
      testID="home.teammates"
    >
      <ContextSheetGroup>
        {entries.map((entry) => {
          const { kind, row } = entry
          const { deviceId, deviceName } = row.host
          const isAmbiguous = (namesakes.get(nameOf(row))?.length ?? 0) > 1
          const choose = () => {
            chosen.current = entry
            onClose()
          }
          return (
            <RowBoundary key={`${kind}:${row.key}`} of={row}>
              {kind === 'group' ? (
                <GroupListRow row={row} isOnline={isOnline} onPress={choose} />
              ) : (
                <TeammateRow
                  row={row}
                  connectionState={connectionState}
                  device={isAmbiguous ? deviceDisplayName(deviceId, deviceName, hosts) : undefined}
                  onPress={choose}
                />
              )}
            </RowBoundary>
          )
        })}
      </ContextSheetGroup>
    </CompanionSheet>
  )
}

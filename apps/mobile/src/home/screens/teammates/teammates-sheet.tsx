/*
 * Lists the teammates and groups in a sheet, below rows for making a new one or entering an
 * invitation. Presses don't act directly: they hand their action to `closeThen`, and the sheet's
 * `onClosed` is wired to `runChosen`, so that the next screen or sheet follows the closing of this
 * one. What is chosen goes out through `onOpen` and `onAsk`, apart from the invitation, which is
 * opened from here. Teammates that share a name also get the name of their computer.
 */
import { Mail } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { openManualChatInvite } from '@/invitations/chat-invite'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { groupBy } from '@/lib/group-by'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { ContextSheetGroup, ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { useCloseFirst } from '@/ui/sheets/use-close-first'
import { GroupListRow } from './group-entries'
import { MoreTeammatesRow, NewTeammateRow } from './new-teammate-row'
import type { TeammateEntry } from './teammate-entries'
import { TeammateRow } from './teammate-row'
import type { AskedTeammates } from './teammate-sheets'
import type { HostConnection } from './use-teammate-status'

interface SheetProps {
  entries: readonly TeammateEntry[]
  /**
   * Asked for teammates, and may answer null while the connection is not known, unlike `isOnline`
   * below, which answers yes or no for groups.
   */
  connectionState: HostConnection
  /** Of a group's computer. */
  isOnline(host: RemoteResourceTarget): boolean
  visible: boolean
  onClose(): void
  /**
   * Gets the whole entry and not just its row, since the kind decides which conversation opens.
   */
  onOpen(entry: TeammateEntry): void
  /** The computers on which new ones, and new groups, can be made. */
  createTargets: readonly RemoteResourceTarget[]
  groupTargets: readonly RemoteResourceTarget[]
  onAsk(asked: AskedTeammates): void
}

/** All teammates and groups, with what each said or does, and the ways to more of them. */
export function TeammatesSheet(props: SheetProps) {
  const { entries, connectionState, isOnline, visible, onClose, onOpen, createTargets, groupTargets, onAsk } = props
  const { t, language } = useTranslation()
  const { closeThen, runChosen } = useCloseFirst(visible, onClose)
  // Names are compared in the form a reader would take as equal: NFKC and lower case in the user's
  // language make `ADA` in full-width letters the same as `ada`.
  const nameOf = ({ item }: RemoteCollectionRow) =>
    resolveRemoteText(item.display.title, language).normalize('NFKC').toLocaleLowerCase(language)
  // Only teammates are compared, so a group that has a teammate's name doesn't make that teammate
  // ambiguous.
  const rows = entries.flatMap(({ kind, row }) => (kind === 'bot' ? [row] : []))
  const namesakes = groupBy(rows, nameOf)
  // Taken from the teammates' rows, so a computer that has only groups is not among the names that
  // `deviceDisplayName` gets to compare.
  const hosts = rows.map(({ host }) => ({ deviceId: host.deviceId, name: host.deviceName }))
  return (
    <CompanionSheet
      visible={visible}
      title={t('devices.list.menu.teammates')}
      onClose={onClose}
      onClosed={runChosen}
      testID="home.teammates"
    >
      {entries.length === 0 ? <ContextSheetNote text={t('devices.list.noTeammatesYet')} /> : null}
      <ContextSheetGroup>
        <NewTeammateRow
          label={t('devices.companionCreate.title')}
          targets={createTargets}
          onChoose={(host) => closeThen(() => onAsk({ kind: 'bot', host }))}
          testID="home.teammates.new"
        />
        <NewTeammateRow
          label={t('groupChat.create.title')}
          targets={groupTargets}
          onChoose={(host) => closeThen(() => onAsk({ kind: 'group', host }))}
          testID="home.teammates.newGroup"
        />
        <MoreTeammatesRow
          label={t('groupChat.invitation.enterLink')}
          icon={Mail}
          onPress={() => closeThen(openManualChatInvite)}
          testID="home.teammates.invitation"
        />
      </ContextSheetGroup>
      <ContextSheetGroup>
        {entries.map((entry) => {
          const { kind, row } = entry
          const { deviceId, deviceName } = row.host
          // Teammates titled `Ada` and `ada` share a list of length 2, so both rows show their
          // computer; a teammate whose name is held once shows none. The fallback to 0 is for
          // groups, whose names may not be in the map.
          const isAmbiguous = (namesakes.get(nameOf(row))?.length ?? 0) > 1
          const choose = () => closeThen(() => onOpen(entry))
          // The kind goes into the key so that a group and a teammate with equal row keys remain
          // two separate rows.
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

/*
 * Lets the user walk through the folders of one computer in a sheet and answers the plugin's
 * request with a path or null. useFolderBrowser supplies the listing, which starts at '~' and
 * starts there again whenever the connection's epoch changes. Selecting and closing both go
 * through `answer`, and a rejected answer shows as an error in the sheet.
 */
import { Folder, FolderUp, HardDrive, type LucideIcon } from 'lucide-react-native'
import { useEffect, useRef, useState } from 'react'
import { FlatList } from 'react-native'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useFolderBrowser } from '@/sessions/session-actions/move/use-folder-browser'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import type { FolderRequest } from '../pages/page-run'

interface PickerProps {
  request: FolderRequest
  deviceId: string
  /** Null: the user does not choose any. */
  onAnswer: (path: string | null) => Promise<unknown>
}

/** A plugin wants a folder of its computer. */
export function PluginDirectoryPicker({ request, deviceId, onAnswer }: PickerProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const { listing, isReading, error, browse, leave } = useFolderBrowser(deviceId)
  const [isAnswering, setAnswering] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  // An answer may make the parent remove this sheet before its promise settles. The flag keeps
  // `answer` from setting state after that.
  const isMounted = useRef(true)
  // A folder that was read over another connection may not be the one that is there now.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each connection reads anew
  useEffect(() => {
    // Set again here because the cleanup also runs when the epoch changes, not only on unmount.
    // Without this line the flag would stay false after a reconnect and `isAnswering` would never
    // be reset.
    isMounted.current = true
    void browse('~')
    return () => {
      isMounted.current = false
      leave()
    }
  }, [browse, leave, connectionEpoch])

  // Null means that the user closed the sheet. While one answer is under way another is ignored,
  // so closing the sheet then sends nothing.
  const answer = async (path: string | null) => {
    if (isAnswering) return
    setAnswering(true)
    setFailed(false)
    await onAnswer(path).catch(() => isMounted.current && setFailed(true))
    if (isMounted.current) setAnswering(false)
  }
  // Worked out at each render, and the end itself counts as late: with expiresAt 5000, a render at
  // 4999 is in time and one at 5000 is not.
  const isLate = Date.now() >= request.expiresAt
  // A failed answer, a failed reading and an expired request share one message, and each disables
  // the select button. The retry row is left out once the request is late, as reading a folder
  // again can't renew it.
  const isBroken = hasFailed || error !== null || isLate
  const icon = (Icon: LucideIcon) => (
    <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  )
  // Doesn't move while a reading or an answer is under way, so the listing isn't changed under a
  // path that is being sent.
  const go = (path: string) => !isAnswering && !isReading && void browse(path)
  return (
    <ContextSheet
      visible
      title={request.wispName || t('plugins.chooseComputerFolder')}
      onClose={() => void answer(null)}
      footer={
        <MainWindowActionButton
          action={{
            ...{ label: t('plugins.selectFolder'), tone: 'primary', busy: isAnswering },
            disabled: isAnswering || isReading || !listing || isBroken,
            // Sends the folder that is open, not a row in it: to choose a subfolder the user first
            // goes into it. The null only satisfies the type, since the button is disabled without
            // a listing.
            onPress: () => void answer(listing?.resolvedPath ?? null),
            testID: 'plugins.directory.select',
          }}
        />
      }
      renderScrollContent={(scroll) => (
        <FlatList
          {...scroll}
          data={listing?.folders ?? []}
          keyExtractor={({ path }) => path}
          renderItem={({ item }) => (
            <ContextSheetRow
              icon={icon(Folder)}
              label={item.name}
              trailing="chevron"
              onPress={() => go(item.path)}
              testID="plugins.directory.folder"
            />
          )}
          ListHeaderComponent={
            <>
              <ContextSheetNote text={request.purpose ?? t('plugins.chooseComputerFolder')} />
              {isBroken ? <ContextSheetError text={t('plugins.folderReadFailed')} /> : null}
              {isBroken && !isLate ? <ContextSheetRow label={t('plugins.retry')} onPress={() => go('~')} /> : null}
              <ContextSheetGroup label={listing?.resolvedPath}>
                {listing?.parent ? (
                  <ContextSheetRow
                    icon={icon(FolderUp)}
                    label={t('plugins.parentFolder')}
                    onPress={() => go(listing.parent ?? '~')}
                    testID="plugins.directory.parent"
                  />
                ) : null}
                {listing?.drives.map((path) => (
                  <ContextSheetRow key={path} icon={icon(HardDrive)} label={path} onPress={() => go(path)} />
                ))}
              </ContextSheetGroup>
              {isReading ? <RemoteListSyncingPlaceholder /> : null}
            </>
          }
        />
      )}
      testID="plugins.directory"
    />
  )
}

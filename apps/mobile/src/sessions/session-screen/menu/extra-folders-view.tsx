/*
 * Lets the viewer change which extra folders the agent may work in. The upper part lists the
 * folders already added, each with a button to remove it; the lower part browses the folders of
 * the computer, starting at the session's own folder. Tapping a folder changes the path, which
 * triggers a new read, and the button at the end adds the folder that is open. Adding and removing
 * both send the whole new list through the same function.
 */
import { Folder, FolderUp, X } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { useTranslation } from '@/i18n/use-translation'
import { readFitting, readName, readText } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { useFolderBrowser } from '../../session-actions/move/use-folder-browser'
import { useSessionScreen } from '../session-screen-context'
import { useOptimisticSessionChange } from '../settings/use-optimistic-session-change'

/** The folders beside its own in which the agent may work. */
export function ExtraFoldersView() {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { place, session, busy } = useSessionScreen()
  const isBusy = useStore(busy)
  const change = useOptimisticSessionChange()
  // Without a working folder browsing starts at the empty path, and the computer's answer tells
  // which folder that is.
  const ownFolder = readText(session?.workingDir) ?? ''
  // Read through a checking helper, as the session record is not relied on to hold a well-formed
  // list.
  const extraDirs = readFitting(session?.extraDirs, readName)
  // Only the place where browsing starts: a later change of the session's own folder does not move
  // the view.
  const [path, setPath] = useState(ownFolder)
  // The folders that were read last stay until those of the next path are there.
  const { listing, isReading, error, browse } = useFolderBrowser(place.deviceId)
  // void also keeps the promise from being returned to React, which would take it for a cleanup
  // function.
  useEffect(() => void browse(path), [browse, path])
  // Replaces the list as a whole. The same dirs go to the host and into the local session patch,
  // so both must describe the full list and not just the folder that changed.
  const set = (dirs: string[]) =>
    void change((host) => host.setExtraDirs(place.sessionId, dirs), { extraDirs: dirs }, { recover: 'refetch' })
  const icon = (Icon: typeof Folder) => (
    <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  )
  // The computer's resolved path is preferred over the one asked for. While the next folder is
  // being read, the old listing stays, so this still names the old folder; that is why the add
  // button is disabled during a read.
  const here = listing?.resolvedPath ?? path
  return (
    <>
      {extraDirs.length > 0 ? (
        <ContextSheetGroup footer={t('session.menu.extraFoldersHint')}>
          {extraDirs.map((dir) => (
            <ContextSheetRow
              key={dir}
              icon={icon(Folder)}
              label={basenameRemotePath(dir)}
              detail={dir}
              trailing={
                <Touchable
                  accessibilityLabel={t('session.menu.removeFolder', { name: basenameRemotePath(dir) })}
                  disabled={isBusy}
                  hitSlop={12}
                  onPress={() => set(extraDirs.filter((other) => other !== dir))}
                >
                  {icon(X)}
                </Touchable>
              }
            />
          ))}
        </ContextSheetGroup>
      ) : (
        <ContextSheetNote text={t('session.menu.extraFoldersHint')} style={{ paddingTop: spacing.sm }} />
      )}
      <ContextSheetGroup label={here}>
        {listing?.parent ? (
          <ContextSheetRow
            icon={icon(FolderUp)}
            label={t('session.menu.folderAbove')}
            onPress={() => setPath(listing.parent as string)}
            testID="session.folders.above"
          />
        ) : null}
        {listing?.folders.map((folder) => (
          <ContextSheetRow
            key={folder.path}
            icon={icon(Folder)}
            label={folder.name}
            trailing="chevron"
            onPress={() => setPath(folder.path)}
          />
        ))}
      </ContextSheetGroup>
      {error ? (
        <ErrorNotice
          message={t('session.menu.foldersFailed')}
          actions={<ErrorNoticeAction primary label={t('session.screen.retry')} onPress={() => void browse(path)} />}
          style={{ marginTop: spacing.md }}
        />
      ) : null}
      {isReading ? <RemoteListSyncingPlaceholder /> : null}
      {listing?.folders.length === 0 && !isReading ? <ContextSheetNote text={t('session.menu.noFolders')} /> : null}
      <View style={{ paddingTop: spacing.lg }}>
        <MainWindowActionButton
          action={{
            label: t('session.menu.addThisFolder'),
            tone: 'primary',
            disabled: isBusy || isReading || !listing || here === ownFolder || extraDirs.includes(here),
            // With ['/a'] in the list and '/b' open this sends ['/a', '/b']. The disabled check
            // above keeps out the own folder and duplicates; a duplicate would also give two rows
            // the same React key.
            onPress: () => set([...extraDirs, here]),
            testID: 'session.folders.add',
          }}
        />
      </View>
    </>
  )
}

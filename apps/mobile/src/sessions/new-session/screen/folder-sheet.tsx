/*
 * Lets the user pick a task's folder in two steps within one sheet. The first step offers no
 * folder, the recent ones, or browsing; the second walks the computer's directories through
 * `useFolderBrowser`, where each press on a row asks for another listing and the footer button
 * takes the folder being shown. Which step is drawn depends on local state that is reset when the
 * sheet is hidden. A choice is only reported through `onChoose`; hiding the sheet is left to the
 * caller.
 */
import { Eye, Folder, FolderSearch, FolderUp, House, type LucideIcon, MessagesSquare } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { FlatList } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { useFolderBrowser } from '../../session-actions/move/use-folder-browser'
import type { RecentWorkspaceOption } from '../runtime/recent-workspaces'
import { workspacePathsEqual } from '../runtime/workspace-paths'

interface FolderSheetProps {
  visible: boolean
  deviceId: string
  recent: readonly RecentWorkspaceOption[]
  /** Null: none. */
  chosen: string | null
  /**
   * Closes the whole sheet, from either step; going back from browsing to the first step is
   * handled inside.
   */
  onClose: () => void
  /**
   * Gets null when the user wants no folder.
   */
  onChoose: (workingDir: string | null) => void
}

/** The folders of the last tasks, none at all, or any other one of the computer. */
export function FolderSheet({ visible, deviceId, recent, chosen, onClose, onChoose }: FolderSheetProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const [isBrowsing, setBrowsing] = useState(false)
  // Filters only what is drawn, so switching it needs no new listing.
  const [showsHidden, setShowsHidden] = useState(false)
  const { listing, isReading, error, browse, leave } = useFolderBrowser(deviceId)
  // The component stays mounted while hidden, so its state would otherwise survive: the next
  // opening would start in the middle of the last browsing, with hidden folders still shown.
  useEffect(() => {
    if (visible) return
    setBrowsing(false)
    setShowsHidden(false)
    leave()
  }, [visible, leave])
  const icon = (Icon: LucideIcon) => (
    <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  )

  // All hooks must stay above this return, since both steps have to call the same ones in the same
  // order.
  if (!isBrowsing) {
    return (
      <ContextSheet
        visible={visible}
        title={t('session.new.chooseFolder')}
        onClose={onClose}
        testID="newSession.folderSheet"
      >
        <ContextSheetGroup>
          <ContextSheetRow
            icon={icon(MessagesSquare)}
            label={t('session.new.noFolder')}
            chosen={chosen === null}
            onPress={() => onChoose(null)}
            testID="newSession.folderSheet.none"
          />
          <ContextSheetRow
            icon={icon(FolderSearch)}
            label={t('session.new.browseFolders')}
            trailing="chevron"
            onPress={() => {
              // Set before the listing arrives, so the second step appears at once and shows the
              // placeholder while reading.
              setBrowsing(true)
              // Starts at the current folder, or at home when there is none; `||` also sends an
              // empty path home.
              void browse(chosen || '~', true)
            }}
            testID="newSession.folderSheet.browse"
          />
        </ContextSheetGroup>
        {recent.length > 0 ? (
          <ContextSheetGroup label={t('session.new.recentProjects')}>
            {recent.map(({ workingDir, title }) => (
              <ContextSheetRow
                key={workingDir}
                icon={icon(Folder)}
                label={title}
                detail={workingDir}
                chosen={chosen !== null && workspacePathsEqual(workingDir, chosen)}
                onPress={() => onChoose(workingDir)}
                testID="newSession.folderSheet.recent"
              />
            ))}
          </ContextSheetGroup>
        ) : null}
      </ContextSheet>
    )
  }

  // The path as the computer resolved it: after browsing to `~` this is what gets chosen, not the
  // `~` that was asked for. It is undefined until there is a listing, which keeps the footer
  // button disabled.
  const here = listing?.resolvedPath
  // With the switch off, a directory that holds only hidden folders gives an empty list here, and
  // so shows the same note as one without any.
  const folders = listing?.folders.filter(({ isHidden }) => showsHidden || !isHidden) ?? []
  return (
    <ContextSheet
      visible={visible}
      title={t('session.new.chooseFolder')}
      onClose={onClose}
      onBack={() => {
        // Back returns to the first step without closing the sheet or choosing anything. The
        // switch for hidden folders keeps its position, as it is reset only on hiding.
        setBrowsing(false)
        leave()
      }}
      footer={
        <MainWindowActionButton
          action={{
            label: t('session.new.useFolder'),
            tone: 'primary',
            disabled: !here || isReading,
            // The button is disabled without a path, so the null, which would mean no folder, is
            // there for the type. It is also disabled during a read, when the path shown may still
            // be that of the folder being left.
            onPress: () => onChoose(here ?? null),
            testID: 'newSession.folderSheet.here',
          }}
        />
      }
      // A folder may hold thousands of others.
      renderScrollContent={(scroll) => (
        <FlatList
          {...scroll}
          data={folders}
          keyExtractor={({ path }) => path}
          renderItem={({ item }) => (
            <ContextSheetRow
              icon={icon(Folder)}
              label={item.name}
              trailing="chevron"
              onPress={() => void browse(item.path)}
              testID="newSession.folderSheet.folder"
            />
          )}
          ListHeaderComponent={
            <>
              {error ? <ContextSheetError text={error} /> : null}
              <ContextSheetGroup label={here}>
                {listing?.parent ? (
                  <ContextSheetRow
                    icon={icon(FolderUp)}
                    label={t('session.menu.parentFolder')}
                    onPress={() => void browse(listing.parent ?? '~')}
                    testID="newSession.folderSheet.parent"
                  />
                ) : null}
                <ContextSheetRow
                  icon={icon(House)}
                  label={t('session.menu.homeFolder')}
                  onPress={() => void browse('~')}
                />
                <ContextSheetRow
                  icon={icon(Eye)}
                  label={t('session.new.showHiddenDirectories')}
                  trailing={
                    <NativeSwitch
                      accessibilityLabel={t('session.new.showHiddenDirectories')}
                      value={showsHidden}
                      onValueChange={setShowsHidden}
                    />
                  }
                />
                {listing?.drives.map((path) => (
                  <ContextSheetRow key={path} icon={icon(Folder)} label={path} onPress={() => void browse(path)} />
                ))}
              </ContextSheetGroup>
              {isReading ? <RemoteListSyncingPlaceholder /> : null}
            </>
          }
          ListEmptyComponent={
            listing && !isReading ? <ContextSheetNote text={t('session.new.emptyDirectory')} /> : undefined
          }
        />
      )}
      testID="newSession.folderSheet"
    />
  )
}

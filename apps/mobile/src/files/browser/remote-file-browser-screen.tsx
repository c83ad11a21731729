/*
 * Lets the user walk through a folder on a remote computer within a single screen. The current
 * folder is the state relPath: useFolderListing reads it, buildFileBrowserGridItems sorts it, and
 * FolderItems draws it. A tap leads to a subfolder, the gallery or the preview route, while a long
 * press opens a menu whose choice ends in act. An open search takes the place of the header and
 * the list but leaves relPath alone, so closing it returns to the same folder. View and sort order
 * live in the shared fileBrowserPrefs store, not in the screen.
 */
import { useIsFocused, useLocalSearchParams, useRouter } from 'expo-router'
import { Ellipsis, Search } from 'lucide-react-native'
import { useCallback, useMemo, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { shownFileName } from '@/labels/remote-file-names'
import { useStore } from '@/lib/use-store'
import { clipboard } from '@/platform/device/clipboard'
import { ZephynMakeSessionGate } from '@/sessions/session-screen/entry/session-entry-gate'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { joinRelPath, parentRelPath } from '../kinds/remote-paths'
import { FileTransferBusyNotice } from '../transfers/transfer-notice'
import { useFileShare } from '../transfers/use-file-share'
import { useRemoteFiles } from '../transfers/use-remote-files'
import { fileBrowserPrefs } from './browser-preferences'
import {
  buildFileBrowserGridItems,
  buildWorkdirPathLevels,
  type FileBrowserItem,
  type FileSort,
  fileThumbKind,
  summarizeFileBrowserGrid,
} from './file-browser-items'
import { type FileItemAction, FileItemMenu } from './file-item-menu'
import { FolderGallery } from './folder-gallery'
import { FolderItems } from './folder-items'
import { FileSearchBar, type FileSearchMode } from './search/file-search-bar'
import { FileSearch } from './search/file-search-results'
import { useAddToMessage } from './use-add-to-message'
import { type FolderListing, isFolderGone, useFolderListing } from './use-folder-listing'
import { usePictureMarks } from './use-picture-marks'
import { useTaskFolder } from './use-task-folder'

/**
 * A route parameter given more than once arrives as an array, which is why deviceId allows for
 * both forms.
 */
type Route = { sessionId?: string; deviceId?: string | string[]; relPath?: string; absPath?: string }

/** The folder of a task, on the computer where it works. */
export function RemoteFileBrowserScreen() {
  const { sessionId = '', relPath = '', absPath, ...route } = useLocalSearchParams<Route>()
  // Takes the first of several values: "a" and ["a", "b"] both give "a", and a missing one gives
  // an empty string.
  const deviceId = [route.deviceId].flat()[0] || ''
  return (
    <ZephynMakeSessionGate sessionId={sessionId} deviceId={deviceId}>
      <RemoteFileBrowserContent sessionId={sessionId} deviceId={deviceId} startAt={relPath} otherRoot={absPath} />
    </ZephynMakeSessionGate>
  )
}

interface ContentProps {
  sessionId: string
  deviceId: string
  /** The folder to begin with. */
  startAt: string
  /** Another folder of the computer, which the conversation has named. */
  otherRoot?: string
}

function RemoteFileBrowserContent({ sessionId, deviceId, startAt, otherRoot }: ContentProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const insets = useSafeAreaInsets()
  const router = useRouter()
  const task = useTaskFolder(deviceId, sessionId)
  // A folder named by the conversation wins over the task's own. An empty root means there is no
  // folder and gets a notice of its own, whereas a null or undefined one falls through to the
  // placeholder or the error.
  const root = otherRoot ?? task.workdir
  // Keeps one object for as long as device and root stay the same. FolderItems lists folder among
  // the dependencies of renderItem, so a fresh object on every render would redraw all visible
  // items.
  const folder = useMemo(() => ({ deviceId, workdir: root ?? '' }), [deviceId, root])
  const transport = useMobileTamberTransport(deviceId)
  const remoteFiles = useRemoteFiles({ deviceId, sessionId, workdir: root ?? '', remoteHostId: task.remoteHostId })
  // startAt counts only on the first render; afterwards setRelPath alone moves the screen. Paths
  // are relative to root, and the empty string is root itself.
  const [relPath, setRelPath] = useState(startAt)
  const { view, sort } = useStore(fileBrowserPrefs)
  const listing = useFolderListing(transport, folder, relPath)
  const items = useMemo(() => buildFileBrowserGridItems(listing.entries ?? [], sort), [listing.entries, sort])
  // Null means that no search is open. Mode and query sit in one object, so each change copies the
  // other value along.
  const [search, setSearch] = useState<{ mode: FileSearchMode; query: string } | null>(null)
  const [menuItem, setMenuItem] = useState<FileBrowserItem | null>(null)
  const [picture, setPicture] = useState<FileBrowserItem | null>(null)
  const marks = usePictureMarks({ sessionId, deviceId })
  // Stays 0 until the first layout. FolderItems is held back until then, since it derives its
  // columns from the width.
  const [width, setWidth] = useState(0)
  // Belongs to the pull gesture alone: the retry button of EmptyFolder calls listing.refresh
  // directly and doesn't show this spinner.
  const [isRefreshing, setRefreshing] = useState(false)
  const sharing = useFileShare()
  const addToMessage = useAddToMessage({ sessionId, deviceId })
  const leave = useGuardedBack({ pathname: '/sessions/[sessionId]', params: { sessionId, deviceId } })

  // Going up ends where the screen began: opened at "src" and now in "src/lib", the first step
  // leads to "src" and the next one leaves. A folder without a parent path falls back to root.
  const goUp = () => (relPath === startAt ? leave() : setRelPath(parentRelPath(relPath) ?? ''))
  // Claims the system's back action only while this screen has focus and there is something to
  // close. An open search goes first, so one step back never closes the search and changes the
  // folder together.
  useBackCloses(useIsFocused() && (search !== null || relPath !== startAt), () => (search ? setSearch(null) : goUp()))

  // Serves both a tapped file and a search result, and only the latter may bring a line. It is
  // memoised because open depends on it, and open in turn reaches every drawn item.
  const openFile = useCallback(
    (path: string, line?: number) => {
      // A file below another root is named by its absolute path, since a relative one would be
      // taken from the task's folder.
      const place = otherRoot ? { absPath: joinRelPath(otherRoot, path) } : { relPath: path }
      const params = { sessionId, deviceId, ...place, ...(line && { line: String(line) }) }
      router.push({ pathname: '/files/preview/[sessionId]', params })
    },
    [otherRoot, sessionId, deviceId, router],
  )
  const open = useCallback(
    (item: FileBrowserItem) => {
      // Folders change the state instead of pushing a route, so the whole walk is one entry in the
      // navigation history. Pictures open in the gallery over the list, and other files go to the
      // preview screen.
      if (item.kind === 'dir') setRelPath(item.relPath)
      else if (fileThumbKind(item) === 'image') setPicture(item)
      else openFile(item.relPath)
    },
    [openFile],
  )
  const absPathOf = (path: string) => joinRelPath(root ?? '', path)
  /** Within the task's folder, messages name files from there. */
  const mention = (kind: 'file' | 'dir', path: string) =>
    void addToMessage({ kind, path: otherRoot ? absPathOf(path) : path || '.' })
  // Preview goes through open, so it treats an item just as a tap does. Send goes through mention,
  // where the task's folder itself, whose relative path is empty, is named ".". Whatever is not
  // preview, send or copy is shared as a file.
  const act = (action: FileItemAction, item: FileBrowserItem) => {
    if (action === 'preview') open(item)
    else if (action === 'send') mention(item.kind, item.relPath)
    else if (action === 'copy') void clipboard.setText(absPathOf(item.relPath))
    else void sharing.share(remoteFiles.inFolder(item.relPath))
  }
  const refresh = async () => {
    setRefreshing(true)
    await listing.refresh()
    setRefreshing(false)
  }
  // The last part of the current path names the screen: "src/lib" shows "lib", and at the top the
  // root's own name is used. The translated title steps in when neither yields a name.
  const title = basenameRemotePath(relPath || (root ?? '')) || t('files.browser.title')
  // An empty array of entries still counts as a listing, so an empty folder reaches FolderItems
  // and shows EmptyFolder there. Without entries, the error or the placeholder fills the space. An
  // error that arrives while items are shown doesn't replace them. The footer disappears during a
  // search, except while a share is running, so that its progress and cancel button stay within
  // reach; the summary makes room for them. Gallery and item menu lie outside this choice and work
  // from their own state.
  return (
    <View
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      style={[styles.screen, { paddingTop: insets.top, paddingLeft: insets.left, paddingRight: insets.right }]}
      testID="files.screen"
    >
      {search && root ? (
        <View style={[styles.fill, { paddingTop: spacing.sm }]}>
          <FileSearch
            {...{ transport, folder, ...search, onOpen: openFile }}
            renderBar={(isLoading) => (
              <FileSearchBar
                {...{ ...search, isLoading, scope: shownFileName(basenameRemotePath(root)) }}
                onQuery={(query) => setSearch({ ...search, query })}
                onMode={(mode) => setSearch({ ...search, mode })}
                onCancel={() => setSearch(null)}
              />
            )}
          />
        </View>
      ) : (
        <>
          <SimpleStackHeader
            title={shownFileName(title)}
            onBack={goUp}
            backTestID="files.back"
            titleTestID="files.title"
            right={
              root ? (
                <HeaderButtons
                  {...{ relPath, root, view, sort, setRelPath }}
                  onSearch={() => setSearch({ mode: 'name', query: '' })}
                  onSend={() => mention('dir', relPath)}
                  onCopy={() => void clipboard.setText(absPathOf(relPath))}
                />
              ) : undefined
            }
          />
          {root === '' ? (
            <MainWindowEmptyState centered title={t('files.browser.noWorkdir')} testID="files.noWorkdir" />
          ) : width > 0 && listing.entries ? (
            <FolderItems
              {...{ items, view, width, folder, transport, isRefreshing }}
              onRefresh={() => void refresh()}
              onOpen={open}
              onMenu={setMenuItem}
              empty={<EmptyFolder listing={listing} onUp={goUp} />}
            />
          ) : (
            <View style={styles.fill}>
              {listing.error ? <EmptyFolder listing={listing} onUp={goUp} /> : <RemoteListSyncingPlaceholder />}
            </View>
          )}
        </>
      )}
      {search && !sharing.isBusy ? null : (
        <View style={[styles.footer, { paddingBottom: insets.bottom + spacing.sm }]}>
          {listing.entries && !sharing.isBusy ? (
            <Text style={styles.summary} testID="files.summary">
              {summarizeFileBrowserGrid(items)}
            </Text>
          ) : null}
          {sharing.isBusy ? (
            <FileTransferBusyNotice
              label={[t('files.browser.exporting'), sharing.progress].filter(Boolean).join(' · ')}
              onCancel={sharing.cancel}
              testID="files.exporting"
            />
          ) : (
            <ConnectionLine deviceId={deviceId} />
          )}
        </View>
      )}
      {picture ? (
        <FolderGallery
          {...{ folder, items, files: remoteFiles }}
          annotation={marks}
          opened={picture}
          onClose={() => setPicture(null)}
        />
      ) : null}
      <FileItemMenu item={menuItem} onClose={() => setMenuItem(null)} onAction={act} />
    </View>
  )
}

/**
 * Stands in for items in two places: inside the list when there are none, and in its stead when
 * reading failed before any listing was there. An error takes precedence over the plain notice of
 * an empty folder.
 */
function EmptyFolder({ listing, onUp }: { listing: FolderListing; onUp: () => void }) {
  const { t } = useTranslation()
  const { error, refresh } = listing
  if (!error) return <MainWindowEmptyState centered title={t('files.browser.folderEmpty')} testID="files.empty" />
  const isGone = isFolderGone(error)
  // Reading a vanished folder again would not bring it back, so the button leads up instead; other
  // errors offer another attempt.
  const action = isGone
    ? { label: t('session.menu.folderAbove'), onPress: onUp, testID: 'files.up' }
    : { label: t('message.attachmentPreview.retry'), onPress: () => void refresh(), testID: 'files.retry' }
  const title = isGone ? t('files.browser.folderGone') : humanizeRemoteError(error)
  return (
    <MainWindowEmptyState centered title={title} style={{ gap: spacing.md }} testID="files.error">
      <MainWindowActionButton action={action} />
    </MainWindowEmptyState>
  )
}

/**
 * Calls useIsDeviceWithinReach in a component of its own, so that the hook's updates redraw this
 * line and not the whole screen.
 */
function ConnectionLine({ deviceId }: { deviceId: string }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const isOnline = useIsDeviceWithinReach(deviceId)
  return <Text style={styles.status}>{t(`files.browser.${isOnline ? 'footerOnline' : 'footerConnecting'}`)}</Text>
}

/**
 * Rendered only once root is neither null nor empty. The callbacks onSend and onCopy concern the
 * folder now shown, not an item in it.
 */
interface HeaderButtonsProps {
  relPath: string
  root: string
  view: 'grid' | 'list'
  sort: FileSort
  setRelPath: (relPath: string) => void
  onSearch: () => void
  onSend: () => void
  onCopy: () => void
}

/**
 * The keys are the values stored in the preferences and also the second half of the menu IDs;
 * their order is the order in the menu. A new view or sort order needs its key here to be offered.
 */
const VIEWS = { grid: 'files.browser.viewGrid', list: 'files.browser.viewList' } as const
const SORTS = {
  name: 'files.browser.sortName',
  mtime: 'files.browser.sortMtime',
  size: 'files.browser.sortSize',
} as const

/** Search, and the folder's menu: the way up, the look, and what can be done with the folder itself. */
function HeaderButtons({ relPath, root, view, sort, setRelPath, onSearch, onSend, onCopy }: HeaderButtonsProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const icon = { size: iconSize.action, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  const levels = buildWorkdirPathLevels(relPath, root)
  // Turns a table of labels into menu entries with the current one ticked: for VIEWS with "grid"
  // chosen, "view.grid" is on and "view.list" is off. The cast restores the key type, which
  // Object.entries widens to string.
  const choices = <Id extends string>(labels: Record<Id, string>, current: Id, group: string) =>
    (Object.entries(labels) as [Id, string][]).map(([id, label]) => ({
      ...{ id: `${group}.${id}`, title: t(label) },
      state: id === current ? ('on' as const) : ('off' as const),
    }))
  // Undoes the IDs built for the menu by splitting at the first dot: "level.2" becomes the group
  // "level" and the value "2", which leads to levels[2].relPath. The prefixes here and in the
  // actions below must therefore match. The group "folder" has no test of its own and is told
  // apart by its value in the last two branches.
  const choose = (id: string) => {
    const [group, value = ''] = [id.slice(0, id.indexOf('.')), id.slice(id.indexOf('.') + 1)]
    // Read at the moment of the choice, so that changing the view writes back the latest sort
    // order and the other way round.
    const prefs = fileBrowserPrefs.get()
    if (group === 'level') setRelPath(levels[Number(value)]?.relPath ?? '')
    else if (group === 'view') void fileBrowserPrefs.set({ ...prefs, view: value as 'grid' | 'list' })
    else if (group === 'sort') void fileBrowserPrefs.set({ ...prefs, sort: value as FileSort })
    else if (value === 'send') onSend()
    else onCopy()
  }
  // The button inside NativePullDownMenu gets no onPress, as it is merely the face of the menu;
  // choices arrive at choose through onAction.
  return (
    <View style={{ flexDirection: 'row', marginRight: -spacing.sm }}>
      <HomeHeaderGlassButton accessibilityLabel={t('files.browser.search')} onPress={onSearch} testID="files.search">
        <Search {...icon} />
      </HomeHeaderGlassButton>
      <NativePullDownMenu
        accessibilityLabel={t('files.browser.menu')}
        actions={[
          ...levels.map(({ label, current }, depth) => ({
            ...{ id: `level.${depth}`, title: shownFileName(label) },
            state: current ? ('on' as const) : ('off' as const),
          })),
          ...choices(VIEWS, view, 'view'),
          ...choices(SORTS, sort, 'sort'),
          { id: 'folder.send', title: t('files.browser.sendToSession') },
          { id: 'folder.copy', title: t('files.browser.copyPath') },
        ]}
        onAction={choose}
        testID="files.menu"
      >
        <HomeHeaderGlassButton accessibilityLabel={t('files.browser.menu')}>
          <Ellipsis {...icon} />
        </HomeHeaderGlassButton>
      </NativePullDownMenu>
    </View>
  )
}

/**
 * The style fill stretches the search or the notice over the free height, which keeps the footer
 * at the bottom. The const assertion keeps values such as "center" as literal types, which the
 * style props require.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    fill: { flex: 1 },
    footer: { alignItems: 'center', gap: 2, paddingTop: spacing.sm, paddingHorizontal: spacing.lg },
    summary: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    status: { ...textStyles.caption, color: colors.textSecondary },
  }) as const

/*
 * Puts one file of a remote computer over the whole screen, picked by the route's parameters. A
 * `relPath` leads to a folder view whose neighbours can be paged through; without it `absPath` is
 * shown as a single page. Both ways build a list of keyed `FileSource` objects and pass it, with
 * the current key, to `Preview`, which draws the header, the sharing notice and the pager. The
 * folder view owns the current key, so a page turn goes up through `onTurn` and comes back down as
 * new props. Which page shows its source text is kept in `Preview` itself.
 */
import { useLocalSearchParams } from 'expo-router'
import { useCallback, useMemo, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { clipboard } from '@/platform/device/clipboard'
import { ZephynMakeSessionGate } from '@/sessions/session-screen/entry/session-entry-gate'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { fileBrowserPrefs } from '../browser/browser-preferences'
import { fileMetaLabel } from '../browser/file-browser-items'
import { useAddToMessage } from '../browser/use-add-to-message'
import { useFolderListing } from '../browser/use-folder-listing'
import { usePictureMarks } from '../browser/use-picture-marks'
import { useTaskFolder } from '../browser/use-task-folder'
import { parentRelPath } from '../kinds/remote-paths'
import type { FileSource } from '../transfers/file-source'
import { FileTransferBusyNotice } from '../transfers/transfer-notice'
import { useFileShare } from '../transfers/use-file-share'
import { useRemoteFiles } from '../transfers/use-remote-files'
import { FileViewer, hasReadableSource } from '../viewers/file-viewer'
import { ComputerReturns } from '../viewers/use-retry-once-back'
import { ViewerLoading } from '../viewers/viewer-state'
import { FilePager } from './file-pager'
import { PreviewHeader } from './preview-header'
import { previewSiblings } from './preview-siblings'

/**
 * Route parameters arrive as text, and any of them may be absent, so the screen gives them
 * defaults and turns `line` into a number.
 */
type Route = { sessionId?: string; deviceId?: string | string[]; relPath?: string; absPath?: string; line?: string }

/** One file of a task's computer, over the whole screen. */
export function RemoteFilePreviewScreen() {
  const { sessionId = '', relPath, absPath, line, ...route } = useLocalSearchParams<Route>()
  // Takes a single id, a list or nothing alike: 'a' and ['a', 'b'] both give 'a', and a missing
  // one gives ''.
  const deviceId = [route.deviceId].flat()[0] || ''
  const { colors } = useTheme()
  const { top, bottom, left, right } = useSafeAreaInsets()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  // '12' becomes 12. A missing `line` or one that is no number gives NaN, which `||` turns into
  // undefined; '0' ends as undefined too.
  const place = { sessionId, deviceId, targetLine: Number(line) || undefined }
  return (
    <ZephynMakeSessionGate sessionId={sessionId} deviceId={deviceId}>
      <View
        style={{
          ...{ flex: 1, backgroundColor: colors.surface },
          ...{ paddingTop: top, paddingBottom: bottom, paddingLeft: left, paddingRight: right },
        }}
        testID="filePreview.screen"
      >
        <ComputerReturns value={connectionEpoch}>
          {relPath ? (
            <FolderPreview {...place} relPath={relPath} />
          ) : (
            <SinglePreview {...place} absPath={absPath ?? ''} />
          )}
        </ComputerReturns>
      </View>
    </ZephynMakeSessionGate>
  )
}

interface PreviewProps {
  sessionId: string
  deviceId: string
  targetLine?: number
}

/** A file of the task's folder, with those that lie beside it. */
function FolderPreview({ sessionId, deviceId, relPath, targetLine }: PreviewProps & { relPath: string }) {
  const { t } = useTranslation()
  // `workdir` can be absent at first. The hooks below still have to run on every render, so they
  // get '' in its place until the check before the pages.
  const { workdir, remoteHostId } = useTaskFolder(deviceId, sessionId)
  const place = { deviceId, sessionId, workdir: workdir ?? '', remoteHostId }
  // Keeps one object while device and folder stay the same. A literal written in the call would be
  // a new object on every render.
  const folder = useMemo(() => ({ deviceId, workdir: workdir ?? '' }), [deviceId, workdir])
  const remoteFiles = useRemoteFiles(place)
  const { sort } = useStore(fileBrowserPrefs)
  const transport = useMobileTamberTransport(deviceId)
  // A path without a parent folder lists the task's folder itself, named by ''.
  const { entries } = useFolderListing(transport, folder, parentRelPath(relPath) ?? '')
  // The page in view. It starts at the route's file and moves with `onTurn`; `relPath` goes on
  // naming the file that was opened first.
  const [current, setCurrent] = useState(relPath)
  const items = useMemo(() => previewSiblings(entries ?? [], sort, relPath, current), [entries, sort, relPath, current])
  // Falls back to the file that was opened when the list no longer holds the current one. With
  // neither in the list there is nothing to show, and the loading view stays.
  const shown = items.find((item) => item.relPath === current) ?? items.find((item) => item.relPath === relPath)
  const sourceOf = useSources(remoteFiles.inFolder)
  // This return must stay below the last hook, since React needs the same hooks in the same order
  // on each render.
  if (!workdir || !shown) return <ViewerLoading label={t('files.preview.fetching')} />
  // The list is new on each render, but `sourceOf` gives back the same source for the same path,
  // so the pages keep their files.
  const pages = items.map((item) => ({ key: item.relPath, file: sourceOf(item.relPath) }))
  return (
    <Preview
      {...{ sessionId, deviceId, pages }}
      current={shown.relPath}
      detail={[sourceOf(shown.relPath).path, fileMetaLabel(shown)].filter(Boolean).join('\n')}
      onTurn={setCurrent}
      targetLine={shown.relPath === relPath ? targetLine : undefined}
    />
  )
}

/** A file that lies elsewhere on the computer. */
function SinglePreview({ sessionId, deviceId, absPath, targetLine }: PreviewProps & { absPath: string }) {
  const { workdir, remoteHostId } = useTaskFolder(deviceId, sessionId)
  const remoteFiles = useRemoteFiles({ deviceId, sessionId, workdir: workdir ?? '', remoteHostId })
  const sourceOf = useSources(remoteFiles.anywhere)
  // The one page has `absPath` as its key and as the current key, so `Preview` finds it. Without
  // `onTurn` a page turn does nothing.
  const pages = [{ key: absPath, file: sourceOf(absPath) }]
  return <Preview {...{ sessionId, deviceId, pages, targetLine }} current={absPath} detail={absPath} />
}

/** One source for each file, so that its viewer need not begin anew. */
function useSources(create: (path: string) => FileSource): (path: string) => FileSource {
  // The map belongs to one `create`. When that function changes, a new map begins, so sources made
  // for an earlier folder or device are not handed out again. This holds as long as `create` keeps
  // its identity between renders.
  return useMemo(() => {
    const known = new Map<string, FileSource>()
    return (path) => {
      // Asking twice for 'docs/a.md' calls `create` once; the second answer is the object from the
      // map.
      const source = known.get(path) ?? create(path)
      known.set(path, source)
      return source
    }
  }, [create])
}

interface ShownPagesProps extends PreviewProps {
  /**
   * Must hold a page whose key equals `current`.
   */
  pages: { key: string; file: FileSource }[]
  current: string
  detail: string
  /**
   * Absent where there is nothing to turn to.
   */
  onTurn?: (key: string) => void
}

function Preview({ sessionId, deviceId, pages, current, detail, onTurn, targetLine }: ShownPagesProps) {
  const { t } = useTranslation()
  const close = useGuardedBack({ pathname: '/sessions/[sessionId]', params: { sessionId, deviceId } })
  const { isBusy, progress, share, cancel } = useFileShare()
  const addToMessage = useAddToMessage({ sessionId, deviceId })
  const marks = usePictureMarks({ sessionId, deviceId })
  // Holds the key of the page shown as source, not a plain yes or no. With 'a.md' switched to
  // source, a turn to 'b.md' shows that one as a document, and the turn back finds 'a.md' still as
  // source. Switching 'b.md' as well returns 'a.md' to its document, as there is room for one key.
  const [sourceOf, setSourceOf] = useState<string | null>(null)
  // The cast rests on the callers: the folder view passes the key of an item it made the pages
  // from, the single view passes its only key. A key outside the list would break at `file.name`
  // below.
  const file = pages.find(({ key }) => key === current)?.file as FileSource
  const showsSource = sourceOf === current
  // Gives the pager a function even where no `onTurn` came, and the same one for as long as
  // `onTurn` is the same.
  const turn = useCallback((key: string) => onTurn?.(key), [onTurn])
  // The header acts on the current file, while the pager may draw others, so `renderPage` compares
  // its own `key` for the source view and the target line. The swipe handler is passed on only
  // when there is more than one page.
  return (
    <>
      <PreviewHeader
        name={file.name}
        detail={detail}
        onClose={close}
        actions={[
          ...(hasReadableSource(file.name)
            ? [
                {
                  key: 'source',
                  label: t(showsSource ? 'files.preview.browserShowDocument' : 'files.preview.browserShowSource'),
                  onPress: () => setSourceOf(showsSource ? null : current),
                },
              ]
            : []),
          { key: 'share', label: t('files.preview.exportShare'), onPress: () => void share(file), disabled: isBusy },
          { key: 'path', label: t('files.preview.copyPath'), onPress: () => void clipboard.setText(file.path) },
          {
            ...{ key: 'draft', label: t('files.preview.browserAddToTask') },
            onPress: () => addToMessage({ kind: 'file', path: file.path }),
          },
        ]}
      />
      {isBusy ? (
        <View style={{ paddingVertical: spacing.sm }}>
          <FileTransferBusyNotice
            label={[t('files.browser.exporting'), progress].filter(Boolean).join(' · ')}
            onCancel={cancel}
            testID="filePreview.sharing"
          />
        </View>
      ) : null}
      <FilePager
        pages={pages}
        current={current}
        onTurn={turn}
        renderPage={({ key, file: shown }, state, onPageSwipe) => (
          <FileViewer
            file={shown}
            {...state}
            annotation={marks}
            onPageSwipe={pages.length > 1 ? onPageSwipe : undefined}
            showsSource={sourceOf === key}
            targetLine={key === current ? targetLine : undefined}
          />
        )}
      />
    </>
  )
}

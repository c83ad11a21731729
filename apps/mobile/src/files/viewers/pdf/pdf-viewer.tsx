/*
 * Shows a PDF by running a small web page that draws it and trading JSON messages with that page.
 * `useOpenedFile` provides the document, `readFile` serves it to the page as `document.pdf` and
 * leaves other names to `pdfPageFile`, and `receive` turns the page's news into state. Until the
 * page tells how many pages there are, a cover with the progress or the password prompt lies over
 * it; afterwards the tools or the search bar appear below.
 */
import { Search, ZoomIn, ZoomOut } from 'lucide-react-native'
import { useRef, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { parseJson } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { PageOfFiles, type PageOfFilesHandle } from '@/ui/page-of-files/page-of-files'
import { Text } from '@/ui/text/text'
import { useOpenedFile } from '../use-opened-file'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'
import type { PdfNews, PdfWish } from './page/pdf-messages'
import { pdfPageFile } from './pdf-files'
import { PdfPassword } from './pdf-password'
import { PdfSearch } from './pdf-search'

/**
 * Zooming out divides by the same step, so one step in and one step out lead back to the same
 * size, unless the page's limits cut one of them short.
 */
const ZOOM_STEP = 1.4
/** The page holds all of it in memory. */
const MAX_BYTES = 31_457_280
/**
 * Picks the one message of the union with the given type, so each state below holds just the
 * fields of its message.
 */
type News<Type extends PdfNews['type']> = Extract<PdfNews, { type: Type }>

/** A document, page by page. It can be searched, enlarged and selected from. */
export function PdfViewer({ file, isActive }: ViewerProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The limit equals 30 × 1024 × 1024 bytes.
  const { value: opened, error, retry, progress } = useOpenedFile(file, isActive, { maxBytes: MAX_BYTES })
  const page = useRef<PageOfFilesHandle>(null)
  // Without a mounted page the wish is dropped, not queued. The controls that send wishes appear
  // only after the page has spoken.
  const wish = (next: PdfWish) => page.current?.post(JSON.stringify(next))
  // Zero means not opened yet and keeps the cover in place; the web page runs beneath it, because
  // it has to be mounted to open the document at all.
  const [pages, setPages] = useState(0)
  const [shown, setShown] = useState(1)
  // The prompt is keyed by `isWrong`, so the first refusal mounts it anew with an empty field,
  // while further refusals leave the typed text to be corrected.
  const [password, setPassword] = useState<News<'password'> | null>(null)
  const [failure, setFailure] = useState<News<'failed'> | null>(null)
  const [search, setSearch] = useState<News<'search'> | null>(null)
  const [isSearching, setSearching] = useState(false)

  const receive = (text: string) => {
    // Text that parses to null or has an unknown type changes nothing.
    const news = parseJson(text) as PdfNews | null
    if (news?.type === 'opened') {
      setPages(news.pages)
      // The password is no longer asked for once the document is open.
      setPassword(null)
    } else if (news?.type === 'page') setShown(news.page)
    else if (news?.type === 'password') setPassword(news)
    else if (news?.type === 'search') setSearch(news)
    else if (news?.type === 'failed') setFailure(news)
  }
  const endSearch = () => {
    setSearching(false)
    // The empty query clears the marks and the list of passages in the page, and stops a search
    // that is still running there.
    wish({ type: 'search', query: '' })
  }
  const tryAgain = () => {
    // The failure has to go first: as long as it is set, the component returns the failure view
    // and the web page is not mounted.
    setFailure(null)
    retry()
  }
  if (failure) {
    const reason = t(failure.isNoDocument ? 'files.preview.noDocument' : 'files.preview.readFailed')
    return <ViewerUnavailable name={file.name} reason={reason} onRetry={tryAgain} />
  }
  // An error counts only while there is no opened file, so a document already on show is not
  // replaced by it.
  if (!opened && error)
    return <ViewerUnavailable name={file.name} reason={humanizeRemoteError(error)} onRetry={retry} />
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  return (
    <View style={{ flex: 1 }} testID="filePreview.pdf">
      {opened ? (
        <PageOfFiles
          key={opened.url}
          ref={page}
          allowsWorkers
          entry="index.html"
          readFile={async (path) =>
            path === 'document.pdf' ? { uri: opened.url, size: opened.size } : pdfPageFile(path, colors.surfaceChip)
          }
          onMessage={receive}
          onError={() => setFailure({ type: 'failed', isNoDocument: false })}
          style={{ flex: 1 }}
          title={file.name}
        />
      ) : null}
      {pages > 0 ? (
        isSearching ? (
          <PdfSearch
            news={search}
            onQuery={(query) => wish({ type: 'search', query })}
            onStep={(by) => wish({ type: 'step', by })}
            onClose={endSearch}
          />
        ) : (
          <View style={styles.tools}>
            <Text style={styles.place} testID="filePreview.pdfPage">
              {t('files.preview.pdfPage', { page: shown, count: pages })}
            </Text>
            <HomeHeaderGlassButton
              accessibilityLabel={t('message.renderer.zoomOut')}
              onPress={() => wish({ type: 'zoom', by: 1 / ZOOM_STEP })}
            >
              <ZoomOut {...icon} />
            </HomeHeaderGlassButton>
            <HomeHeaderGlassButton
              accessibilityLabel={t('message.renderer.zoomIn')}
              onPress={() => wish({ type: 'zoom', by: ZOOM_STEP })}
            >
              <ZoomIn {...icon} />
            </HomeHeaderGlassButton>
            <HomeHeaderGlassButton
              accessibilityLabel={t('files.preview.pdfSearch')}
              onPress={() => setSearching(true)}
              testID="filePreview.pdfSearch"
            >
              <Search {...icon} />
            </HomeHeaderGlassButton>
          </View>
        )
      ) : (
        <View style={[StyleSheet.absoluteFill, { backgroundColor: colors.surface }]}>
          {password ? (
            <PdfPassword
              key={String(password.isWrong)}
              isWrong={password.isWrong}
              onSubmit={(text) => wish({ type: 'password', password: text })}
            />
          ) : (
            <ViewerLoading label={t('files.preview.fetchingPdf')} progress={progress} testID="filePreview.pdfLoading" />
          )}
        </View>
      )}
    </View>
  )
}

/**
 * The page count takes the free width and so pushes the buttons to the right edge.
 */
const createStyles = (colors: Palette) =>
  ({
    tools: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 56,
      paddingHorizontal: spacing.lg,
    },
    place: { ...textStyles.footnote, flex: 1, color: colors.textSecondary },
  }) as const

/*
 * Renders the results of a search in a browsed folder, either by file name or by file content.
 * Both search hooks run on every render, but the mode switches on just one of them, and its
 * matches become rows of one common shape for a single list. The query, the mode and the opening
 * of a file belong to the caller, which also draws the bar above and is told there whether a
 * search is running. The loading and error state of the active search decides what an empty list
 * says.
 */
import { type ReactElement, useMemo } from 'react'
import { FlatList, StyleSheet, View } from 'react-native'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { shownFileName } from '@/labels/remote-file-names'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, monoFont, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import type { BrowsedFolder } from '../browsed-folder'
import { safeTestName } from '../folder-items'
import { contentExcerpt } from './content-excerpt'
import type { FileSearchMode } from './file-search-bar'
import { MIN_CONTENT_QUERY, useContentSearch, useNameSearch } from './use-file-search'

/**
 * A content match has a line and an excerpt, a name match has neither. ResultRow tells the two
 * apart by the presence of the line alone, so a name match must leave it out.
 */
interface Row {
  key: string
  relPath: string
  line?: number
  excerpt?: [string, string, string]
}
interface FileSearchProps {
  transport: MobileTamberTransport
  folder: BrowsedFolder
  mode: FileSearchMode
  query: string
  onOpen: (relPath: string, line?: number) => void
  /** Draws the bar above with the news of the search. */
  renderBar: (isLoading: boolean) => ReactElement
}

/** The files that were found, by their names or by what stands in them. */
export function FileSearch({ transport, folder, mode, query, onOpen, renderBar }: FileSearchProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const byName = useNameSearch(transport, folder, query, mode === 'name')
  const byContent = useContentSearch(transport, folder, query, mode === 'content')
  const { error, isLoading } = mode === 'name' ? byName : byContent
  const found = byContent.answer
  const rows = useMemo<Row[]>(() => {
    if (mode === 'name') return byName.matches.map(({ relPath }) => ({ key: relPath, relPath }))
    return (found?.matches ?? []).map(({ relPath, lineNumber, lineText }, at) => ({
      ...{ key: `${relPath}:${lineNumber}:${at}`, relPath, line: lineNumber },
      excerpt: contentExcerpt(lineText, query),
    }))
  }, [mode, byName.matches, found, query])
  // The order of the cases matters. An error comes first, because a failed search also has no rows
  // and would otherwise read as one that found nothing.
  const emptyText = () => {
    if (error) return humanizeRemoteError(error)
    const hasQuery = query.trim() !== ''
    if (mode === 'name')
      return t(`files.browser.${isLoading ? 'indexing' : hasQuery ? 'noNameMatch' : 'nameSearchPrompt'}`)
    // Below the minimum no question is asked and isLoading stays false, so without this case a
    // single letter would be answered with "no match".
    if (query.trim().length < MIN_CONTENT_QUERY) return t('files.browser.contentSearchMinChars')
    return t(`files.browser.${isLoading ? 'searchingContent' : 'noContentMatch'}`)
  }
  // Chooses between the large empty state, for a search that ran to its end, and a plain note for
  // prompts, progress and errors. With the query "a" a name search counts as done, since 1 >= 1,
  // but a content search does not, since 1 < 2.
  const hasSearched = !error && !isLoading && query.trim().length >= (mode === 'name' ? 1 : MIN_CONTENT_QUERY)
  const hintTestId = mode === 'name' ? 'files.searchHint' : 'files.contentSearchHint'
  // Names are counted by the rows in the list. Content uses the totals of the answer, which may be
  // higher than the rows, since the request caps the matches. An empty string is filtered out in
  // the footer, so it leaves no blank line there.
  const summary = () => {
    if (mode === 'name') return rows.length > 0 ? t('files.browser.nameResultSummary', { n: rows.length }) : ''
    if (!found || rows.length === 0) return ''
    const text = t('files.browser.contentSummary', { matches: found.totalMatches, files: found.totalFiles })
    return text + (found.truncated ? t('files.browser.contentSummaryTruncated') : '')
  }
  // The names were filtered from an index that was cut short, so a missing file may still exist.
  // Without a query there is nothing to warn about.
  const isIncomplete = mode === 'name' && byName.isIncomplete && query.trim() !== ''
  return (
    <>
      {renderBar(isLoading)}
      <FlatList
        data={rows}
        keyboardShouldPersistTaps="handled"
        keyExtractor={({ key }) => key}
        ListEmptyComponent={
          hasSearched ? (
            <MainWindowEmptyState centered title={emptyText()} testID={hintTestId} />
          ) : (
            <Text style={styles.note} testID={hintTestId}>
              {emptyText()}
            </Text>
          )
        }
        ListFooterComponent={
          <Text style={styles.note} testID="files.searchSummary">
            {[summary(), isIncomplete && t('files.browser.notAllSearched')].filter(Boolean).join('\n')}
          </Text>
        }
        renderItem={({ item }) => <ResultRow row={item} onPress={() => onOpen(item.relPath, item.line)} />}
        testID="files.searchResults"
      />
    </>
  )
}

function ResultRow({ row: { relPath, line, excerpt }, onPress }: { row: Row; onPress: () => void }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // For "src/app/a.ts" the last slash is at 7, which gives the name "a.ts" and the folder
  // "src/app". Without a slash the result is -1, so the slice from 0 keeps the whole path as the
  // name and the row shows the label of the root folder.
  const end = relPath.lastIndexOf('/')
  const name = relPath.slice(end + 1)
  const label = line
    ? t('files.browser.a11yPreviewNameLine', { name, line })
    : t('files.browser.a11yPreviewName', { name })
  return (
    <Touchable
      accessibilityLabel={label}
      onPress={onPress}
      style={styles.row}
      testID={`files.${line ? 'contentResult' : 'result'}.${safeTestName(name)}`}
    >
      <FileTypeIcon name={name} size={iconSize.lg} />
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.name}>
          {shownFileName(name)}
          {line ? <Text style={styles.line}>{` :${line}`}</Text> : null}
        </Text>
        {excerpt ? (
          <Text numberOfLines={1} style={styles.excerpt}>
            {excerpt[0]}
            <Text style={styles.found}>{excerpt[1]}</Text>
            {excerpt[2]}
          </Text>
        ) : null}
        <Text numberOfLines={1} style={styles.line}>
          {end > 0 ? shownFileName(relPath.slice(0, end)) : t('files.browser.rootDir')}
        </Text>
      </View>
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    note: { ...textStyles.bodySmall, padding: spacing.lg, textAlign: 'center', color: colors.textSecondary },
    row: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      minHeight: 60,
      paddingVertical: spacing.sm,
      paddingHorizontal: spacing.lg,
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.border,
    },
    texts: { flex: 1, minWidth: 0 },
    name: { ...textStyles.bodySmall, color: colors.textPrimary },
    line: { ...textStyles.caption, color: colors.textSecondary },
    excerpt: { ...textStyles.caption, fontFamily: monoFont, color: colors.textPrimary },
    found: { fontWeight: fontWeight.bold, backgroundColor: colors.surfaceListExpanded },
  }) as const

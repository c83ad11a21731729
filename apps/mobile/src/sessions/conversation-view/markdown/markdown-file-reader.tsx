import { useMemo } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, parseJson, readText } from '@/lib/read-record'
import { openUrl } from '@/platform/device/links'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import { useTheme } from '@/theme/theme-provider'
import { lineHeight, spacing, typeScale } from '@/theme/tokens'
import type { Insets } from '../../rich-text/pages/browser-viewport'
import { pageSyntaxColors } from '../../rich-text/pages/page-colors'
import {
  MARKDOWN_PAGE_SWIPE_SCRIPT,
  type MarkdownPageSwipe,
  parseMarkdownPageSwipe,
} from '../../rich-text/pages/page-swipes'
import type { SelectableFragmentOptions } from '../../rich-text/pages/selectable-html'
import { buildSelectableMarkdownHtml } from '../../rich-text/pages/selectable-page'
import { selectionQuoteMenuLabel } from '../../rich-text/pages/selection-quotes'
import { useFormulaScript } from './use-formula-script'
import { useHtmlBrowserViewport } from './use-html-browser-viewport'

const NO_INSETS: Insets = { top: 0, bottom: 0, left: 0, right: 0 }
const isWebUrl = (url: string) => /^https?:\/\//i.test(url)
const openOutside = (url: string) => void Promise.resolve(openUrl(url)).catch(() => undefined)

/** Links leave the page by the app, also where a browser would let the frame itself go there. */
const LINK_SCRIPT = `document.addEventListener('click', function (event) {
  var link = event.target.closest && event.target.closest('a[href]')
  if (!link) return
  event.preventDefault()
  window.hostPage.post(JSON.stringify({ type: 'open-link', url: link.href }))
})`

interface MarkdownFileReaderProps {
  markdown: string
  imageSources?: SelectableFragmentOptions['imageSources']
  /** The line of the text to begin with. */
  targetLine?: number
  viewportInsets?: Insets
  onQuoteSelection?: (text: string) => void
  onPageSwipe?: (swipe: MarkdownPageSwipe) => void
  testID?: string
}

/** A markdown document to read and to select from. */
export function MarkdownFileReader(props: MarkdownFileReaderProps) {
  const { markdown, imageSources, targetLine, viewportInsets = NO_INSETS, onQuoteSelection, onPageSwipe } = props
  const { colors } = useTheme()
  // The menu's entry follows the language.
  useTranslation()
  const { viewRef, measure, viewportStyle } = useHtmlBrowserViewport(viewportInsets)
  const hasSwipes = onPageSwipe !== undefined
  const page = useMemo(() => {
    const text = buildSelectableMarkdownHtml(markdown, {
      ...(imageSources && { imageSources }),
      ...(targetLine !== undefined && { targetLine }),
      borderColor: colors.border,
      chipColor: colors.surfaceChip,
      inlineCodeColor: colors.chatInlineCodeText,
      mutedColor: colors.textSecondary,
      textColor: colors.textPrimary,
      fontSize: typeScale.body,
      lineHeight: lineHeight.bodyRelaxed,
      horizontalPadding: spacing.lg,
      syntaxColors: pageSyntaxColors(colors),
    })
    const scripts = hasSwipes ? [LINK_SCRIPT, MARKDOWN_PAGE_SWIPE_SCRIPT] : [LINK_SCRIPT]
    return text.replace('</body>', () => `${scripts.map((script) => `<script>${script}</script>`).join('')}</body>`)
  }, [markdown, imageSources, targetLine, colors, hasSwipes])
  const formulaScript = useFormulaScript(page)
  const html = useMemo(
    () => formulaScript !== null && page.replace('</body>', () => `${formulaScript}</body>`),
    [page, formulaScript],
  )
  const receive = (text: string) => {
    const message = asRecord(parseJson(text))
    const url = message?.type === 'open-link' ? readText(message.url) : null
    if (url && isWebUrl(url)) return openOutside(url)
    const swipe = parseMarkdownPageSwipe(text)
    if (swipe) onPageSwipe?.(swipe)
  }
  return (
    <View ref={viewRef} onLayout={measure} style={[{ flex: 1 }, viewportStyle]} testID={props.testID}>
      {html ? (
        <EmbeddedPage
          allowNavigation={({ url }) => {
            if (isWebUrl(url)) openOutside(url)
            return url.startsWith('about:')
          }}
          onMessage={receive}
          selectionAction={
            onQuoteSelection && {
              label: selectionQuoteMenuLabel(),
              run: (text) => {
                if (text.trim()) onQuoteSelection(text)
              },
            }
          }
          source={{ html }}
          style={{ flex: 1 }}
        />
      ) : null}
    </View>
  )
}

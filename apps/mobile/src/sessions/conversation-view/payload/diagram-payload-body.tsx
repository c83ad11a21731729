/*
 * Shows a Mermaid diagram in an embedded page with buttons to zoom and share it. Buttons and page
 * talk in JSON messages: zooming is sent without waiting for an answer, while an export carries an
 * id and waits for the page to reply with it. The reply settles a promise, whose base64 picture
 * the share button turns into a data address.
 */
import { Maximize, ZoomIn, ZoomOut } from 'lucide-react-native'
import { useRef } from 'react'
import { StyleSheet, View } from 'react-native'
import { sharePicture } from '@/files/transfers/share-picture'
import { useTranslation } from '@/i18n/use-translation'
import { withDeadline } from '@/lib/abort'
import { createDeferred, type Deferred } from '@/lib/deferred'
import { asRecord, parseJson, readName } from '@/lib/read-record'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { buildMermaidWebViewHtml, type DiagramRequest } from '../../rich-text/pages/mermaid-page'
import { ShareButton } from './share-button'

/**
 * In milliseconds. It bounds the wait for a page that never answers.
 */
const EXPORT_WAIT_MS = 10_000
const BUTTON_SIZE = 44
const ZOOM_STEP = 1.4
/**
 * The two factors are reciprocals, about 0.71 and 1.4, so one step out and one step in cancel each
 * other. The names also form the translation keys and test ids.
 */
const ZOOMS = [
  { name: 'zoomOut', zoom: 1 / ZOOM_STEP, Icon: ZoomOut },
  { name: 'zoomFit', zoom: 'fit', Icon: Maximize },
  { name: 'zoomIn', zoom: ZOOM_STEP, Icon: ZoomIn },
] as const

/** A diagram that can be moved, enlarged and taken along as a picture. */
export function DiagramPayloadBody({ source, title }: { source: string; title: string }) {
  const { colors, mode } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Shared with the hook below, which posts through it. It is null until the page is mounted.
  const page = useRef<EmbeddedPageHandle>(null)
  const { exportPng, receive, ask } = useDiagramRequests(page)
  const look = { ...colors, surfaceChip: colors.surface, dark: mode === 'dark', zoomable: true }
  return (
    <>
      <EmbeddedPage
        ref={page}
        onMessage={receive}
        source={{ html: buildMermaidWebViewHtml(source, look) }}
        style={{ flex: 1 }}
        testID="message.diagramPayloadBody"
        title={source}
      />
      <View style={styles.tools}>
        {ZOOMS.map(({ name, zoom, Icon }) => (
          <HomeHeaderGlassButton
            key={name}
            accessibilityLabel={t(`message.renderer.${name}`)}
            onPress={() => ask({ zoom })}
            size={BUTTON_SIZE}
            testID={`message.diagram.${name}`}
          >
            <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
          </HomeHeaderGlassButton>
        ))}
        <ShareButton
          share={async () => sharePicture(`data:image/png;base64,${await exportPng()}`, title)}
          size={BUTTON_SIZE}
          testID="message.diagram.share"
        />
      </View>
    </>
  )
}

function useDiagramRequests(page: React.RefObject<EmbeddedPageHandle | null>) {
  // Holds the latest export alone, in a ref because a change to it needs no redraw. A second
  // export takes the place of the first, whose promise then has just the deadline to end it.
  const exporting = useRef<{ id: string; picture: Deferred<string> } | null>(null)
  const lastId = useRef(0)
  // Without a mounted page the request is dropped silently.
  const ask = (request: DiagramRequest) => page.current?.post(JSON.stringify(request))
  return {
    ask,
    /** The diagram as it is drawn now, in base64. */
    exportPng(): Promise<string> {
      // Counting up gives each export of this component its own id: export-1, then export-2.
      lastId.current += 1
      const id = `export-${lastId.current}`
      const picture = createDeferred<string>()
      // Stored before the request is sent, so that the answer finds the entry it belongs to.
      exporting.current = { id, picture }
      ask({ exportId: id })
      return withDeadline(picture.promise, EXPORT_WAIT_MS)
    },
    receive(text: string): void {
      // The page's message is read as unknown data; one that yields no record has no id and is
      // dropped by the check that follows.
      const answer = asRecord(parseJson(text))
      // Drops messages that arrive when nothing was exported, and late answers to an earlier
      // export: with export-2 waiting, a reply for export-1 changes nothing.
      if (!exporting.current || answer?.id !== exporting.current.id) return
      // Both an ok of exactly true and a usable base64 text are needed. If either is missing the
      // export is rejected, with the page's error text where there is one.
      const base64 = answer.ok === true ? readName(answer.base64) : null
      if (base64) exporting.current.picture.resolve(base64)
      else exporting.current.picture.reject(new Error(readName(answer.error) ?? 'The diagram gave no picture'))
    },
  }
}

const createStyles = (colors: Palette) =>
  ({
    tools: {
      flexDirection: 'row',
      justifyContent: 'center',
      gap: spacing.md,
      paddingVertical: spacing.xs,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.chatHeaderDivider,
    },
  }) as const

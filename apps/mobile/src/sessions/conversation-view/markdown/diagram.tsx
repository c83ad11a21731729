/*
 * Draws a Mermaid source as an embedded page inside a frame that shows the source as text until
 * then. The page is built only once the deferring hook grants it, which is told whether heavy
 * content may be drawn here. A touch area lies over the page and hands the source to the payload
 * handler of the surrounding Markdown context.
 */
import { useContext } from 'react'
import { StyleSheet } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import { useTheme } from '@/theme/theme-provider'
import { Touchable } from '@/ui/buttons/touchable'
import { buildMermaidPayload } from '../../presentation/messages/message-payload'
import { useCountedWebView } from '../../render-metrics'
import { buildMermaidWebViewHtml } from '../../rich-text/pages/mermaid-page'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { DiagramFrame } from './drawing-frames'
import { MarkdownContext } from './markdown-context'
import { useDeferredRichContent } from './use-deferred-rich-content'

// Beside this one, so that the browser loads the library for both with it and only then.
export { DiagramPayloadBody } from '../payload/diagram-payload-body'

/** A diagram as a picture; a touch shows it large. */
export function Diagram({ source }: { source: string }) {
  const { colors, mode } = useTheme()
  const { t } = useTranslation()
  // Outside a Markdown context, or without a handler in it, the touch area gets no onPress.
  const open = useContext(MarkdownContext)?.onOpenPayload
  const isNear = useContext(MessageHeavyContentVisibilityContext)
  // The mode is part of the key, so a change between light and dark mounts a new page with the new
  // colours. The same key names the request to the deferring hook.
  const key = JSON.stringify(['diagram', source, mode])
  // The page gets the code surface in place of the usual chip surface, to match the frame behind
  // it.
  const look = { ...colors, surfaceChip: colors.chatCodeSurface, dark: mode === 'dark' }
  const granted = useDeferredRichContent(key, isNear)
  // Counts the page only while it is granted, not the frame that waits for it.
  useCountedWebView('mermaid', granted)
  return (
    <DiagramFrame source={source}>
      {granted ? (
        <EmbeddedPage
          key={key}
          onMessage={() => undefined}
          source={{ html: buildMermaidWebViewHtml(source, look) }}
          style={StyleSheet.absoluteFill}
          title={source}
        />
      ) : null}
      {/* The page takes every touch on it. */}
      <Touchable
        accessibilityLabel={t('message.renderer.openDiagramDetail')}
        onPress={open && (() => open(buildMermaidPayload(source)))}
        disabledStyle={null}
        style={StyleSheet.absoluteFill}
        testID="message.diagram"
      />
    </DiagramFrame>
  )
}

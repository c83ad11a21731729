import { EmbeddedPage } from '@/platform/views/embedded-page'
import { useTheme } from '@/theme/theme-provider'
import { buildMermaidWebViewHtml } from '../../rich-text/pages/mermaid-page'

/** A diagram that can be moved and enlarged. */
export function DiagramPayloadBody({ source }: { source: string }) {
  const { colors, mode } = useTheme()
  const look = { ...colors, surfaceChip: colors.surface, dark: mode === 'dark', zoomable: true }
  return (
    <EmbeddedPage
      onMessage={() => undefined}
      source={{ html: buildMermaidWebViewHtml(source, look) }}
      style={{ flex: 1 }}
      testID="message.diagramPayloadBody"
      title={source}
    />
  )
}

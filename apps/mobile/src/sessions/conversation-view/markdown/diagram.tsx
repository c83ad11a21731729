import { useContext } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { buildMermaidPayload } from '../../presentation/messages/message-payload'
import { buildMermaidWebViewHtml } from '../../rich-text/pages/mermaid-page'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { MarkdownContext } from './markdown-context'
import { useDeferredRichContent } from './use-deferred-rich-content'

// Beside this one, so that the browser loads the library for both with it and only then.
export { DiagramPayloadBody } from '../payload/diagram-payload-body'

const HEIGHT = 200

/** A diagram as a picture; a touch shows it large. */
export function Diagram({ source }: { source: string }) {
  const { colors, mode } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const open = useContext(MarkdownContext)?.onOpenPayload
  const isNear = useContext(MessageHeavyContentVisibilityContext)
  const key = JSON.stringify(['diagram', source, mode])
  const look = { ...colors, surfaceChip: colors.chatCodeSurface, dark: mode === 'dark' }
  const granted = useDeferredRichContent(key, isNear)
  return (
    <View style={styles.frame}>
      {granted ? (
        <EmbeddedPage
          key={key}
          onMessage={() => undefined}
          source={{ html: buildMermaidWebViewHtml(source, look) }}
          style={{ width: '100%', height: HEIGHT }}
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
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    frame: {
      height: HEIGHT,
      overflow: 'hidden',
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
    },
  }) as const

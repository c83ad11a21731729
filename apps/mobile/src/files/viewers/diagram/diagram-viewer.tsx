import { useTranslation } from '@/i18n/use-translation'
import { DiagramPayloadBody } from '@/sessions/conversation-view/markdown/diagram'
import { ViewerUnavailable } from '../viewer-state'

const DRAWIO = /\.(?:drawio|drawio\.svg|dio)$/i

/** A diagram from its source: draw.io by its name, Mermaid otherwise. */
export function DiagramViewer({ source, name }: { source: string; name: string }) {
  const { t } = useTranslation()
  if (DRAWIO.test(name)) return <ViewerUnavailable name={name} reason={t('files.preview.unsupportedType')} />
  return <DiagramPayloadBody source={source} title={name} />
}

/*
 * Passes the fixed name `card` to the shared preview component.
 */
import { PreviewRoute } from '@/dev/preview-route'

export default function PluginPreviewRegressionRoute() {
  return <PreviewRoute screen="card" />
}

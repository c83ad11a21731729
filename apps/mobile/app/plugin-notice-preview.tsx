/*
 * Passes the fixed name `notices` to the shared preview component.
 */
import { PreviewRoute } from '@/dev/preview-route'

export default function PluginNoticePreviewRoute() {
  return <PreviewRoute screen="notices" />
}

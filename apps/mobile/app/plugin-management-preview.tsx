/*
 * Passes the fixed name `plugin` to the shared preview component.
 */
import { PreviewRoute } from '@/dev/preview-route'

export default function PluginManagementPreviewRoute() {
  return <PreviewRoute screen="plugin" />
}

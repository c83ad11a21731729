/*
 * Passes the fixed name `group` to the shared preview component.
 */
import { PreviewRoute } from '@/dev/preview-route'

export default function GroupExecutionPreviewRoute() {
  return <PreviewRoute screen="group" />
}

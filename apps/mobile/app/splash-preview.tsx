/*
 * Passes the fixed name `splash` to the shared preview component.
 */
import { PreviewRoute } from '@/dev/preview-route'

export default function SplashPreviewRoute() {
  return <PreviewRoute screen="splash" />
}

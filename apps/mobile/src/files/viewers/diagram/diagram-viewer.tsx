import { lazy } from 'react'

const DrawioViewer = lazy(async () => ({ default: (await import('./drawio-viewer')).DrawioViewer }))
const MermaidViewer = lazy(async () => ({
  default: (await import('@/sessions/conversation-view/markdown/diagram')).DiagramPayloadBody,
}))

const DRAWIO = /\.(?:drawio|drawio\.svg|dio)$/i

/** A diagram from its source: draw.io by its name, Mermaid otherwise. Each brings a library of megabytes. */
export const DiagramViewer = ({ source, name }: { source: string; name: string }) =>
  DRAWIO.test(name) ? <DrawioViewer source={source} name={name} /> : <MermaidViewer source={source} title={name} />

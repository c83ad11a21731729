/*
 * Turns the picture's network statistics into two lines of text and sends them to the viewer page,
 * drawing nothing itself. An effect sends them again only when the text differs.
 */
import { useEffect } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { NetworkStats, PictureSource } from '../connection/picture-source'
import type { ViewerCommand } from '../viewer/viewer-messages'

const LABELS: Record<NetworkStats['transport'], string> = {
  ...{ video: 'live', direct: 'directConnection', relay: 'videoRelay', screenshots: 'screenshotRelay' },
}

/**
 * Counts in thousands: 2,340,000 bytes become "2.3 MB/s" and 45,600 become "46 KB/s". Null means
 * no measurement and gives a dash, unlike a measured 0.
 */
export function formatReceiveRate(bytesPerSecond: number | null): string {
  if (bytesPerSecond === null) return '— KB/s'
  if (bytesPerSecond >= 1_000_000) return `${(bytesPerSecond / 1_000_000).toFixed(1)} MB/s`
  return `${Math.round(bytesPerSecond / 1_000)} KB/s`
}

interface NetworkStatusProps {
  picture: PictureSource
  send: (command: ViewerCommand) => void
}

/** How the picture comes, and how fast. The page that shows the picture writes it over it. */
export function RemoteDesktopNetworkStatus({ picture, send }: NetworkStatusProps) {
  const { t } = useTranslation()
  const stats = useStore(picture.stats)
  const latency = stats && stats.latencyMs !== null ? ` · ${Math.round(stats.latencyMs)} ms` : ''
  const text = stats
    ? `${t(`remoteDesktop.${LABELS[stats.transport]}`)}\n${formatReceiveRate(stats.bytesPerSecond)}${latency}`
    : ''
  useEffect(() => {
    send({ type: 'networkStatus', text })
  }, [send, text])
  // Clears the text on the page when this unmounts; otherwise the last numbers would stay over the
  // picture.
  useEffect(() => () => send({ type: 'networkStatus', text: '' }), [send])
  return null
}

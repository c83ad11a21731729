import { createDatagramRtcRuntime } from 'tamber-shared/direct-link/datagram-runtime'
import { createDirectRtcRuntime } from 'tamber-shared/direct-link/rtc-runtime'
import type { HostPage } from '@/platform/views/embedded-page-types'
import { createDirectRuntimeHost } from './runtime-host'

declare const hostPage: HostPage

// Without servers the candidates are the device's own addresses: the path stays within its networks.
const createPeer = () => new RTCPeerConnection({ iceServers: [] })
const host = createDirectRuntimeHost(
  createDirectRtcRuntime(createPeer),
  createDatagramRtcRuntime(createPeer),
  (event) => hostPage.post(JSON.stringify(event)),
)
hostPage.onmessage = (text) => void host.command(JSON.parse(text))
hostPage.post(JSON.stringify({ type: 'ready' }))

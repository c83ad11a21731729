import { connectLinkFeatures } from '@/device-link/link-features'
import type { AwaitedLink } from '@/device-link/provider/awaited-link'
import { RunningDeviceLink } from '@/device-link/provider/running-device-link'
import { modelsOfComputers } from '@/models/link-feature'
import { resourcesOfComputers } from '@/resources/link-feature'
import { RemoteHistoryPrefetchBridge } from '@/sessions/history-view/reads/remote-history-prefetch-bridge'
import { sessionsOfComputers } from '@/sessions/link-feature'
import { skeinOfComputers } from '@/skein/link-feature'
import { voiceOfComputers } from '@/voice/link-feature'

/** What computers push to a feature, and what it keeps of them. */
connectLinkFeatures([resourcesOfComputers, modelsOfComputers, sessionsOfComputers, voiceOfComputers, skeinOfComputers])

/** The way to the account's computers, and what follows each answer that comes from there. */
export function Computers({ link }: { link: AwaitedLink }) {
  return (
    <>
      <RemoteHistoryPrefetchBridge />
      <RunningDeviceLink link={link} />
    </>
  )
}

import { connectLinkFeatures } from '@/device-link/link-features'
import { modelsOfComputers } from '@/models/link-feature'
import { resourcesOfComputers } from '@/resources/link-feature'
import { sessionsOfComputers } from '@/sessions/link-feature'
import { skeinOfComputers } from '@/skein/link-feature'
import { voiceOfComputers } from '@/voice/link-feature'

/** What computers push to a feature, and what it keeps of them. */
connectLinkFeatures([resourcesOfComputers, modelsOfComputers, sessionsOfComputers, voiceOfComputers, skeinOfComputers])

export { RunningDeviceLink } from '@/device-link/provider/running-device-link'

import { lazy } from 'react'
import { connectAccountFeatures } from '@/auth/account-features'
import { chatOfAccount } from '@/chat/account-feature'
import { companionsOfAccount } from '@/companions/account-feature'
import { deviceLinkOfAccount } from '@/device-link/account-feature'
import { connectLinkFeatures } from '@/device-link/link-features'
import { filesOfAccount } from '@/files/account-feature'
import { homeOfAccount } from '@/home/account-feature'
import { modelsOfAccount } from '@/models/account-feature'
import { modelsOfComputers } from '@/models/link-feature'
import { pluginsOfAccount } from '@/plugins/account-feature'
import { drawCardIntentsWith } from '@/plugins/cards/card-intents'
import { remoteDesktopOfAccount } from '@/remote-desktop/account-feature'
import { resourcesOfAccount } from '@/resources/account-feature'
import { resourcesOfComputers } from '@/resources/link-feature'
import { sessionsOfAccount } from '@/sessions/account-feature'
import { sessionsOfComputers } from '@/sessions/link-feature'
import { notificationsOfAccount } from '@/settings/notifications/account-feature'
import { updatesOfAccount } from '@/settings/updates/account-feature'
import { skeinOfAccount } from '@/skein/account-feature'
import { skeinOfComputers } from '@/skein/link-feature'
import { voiceOfAccount } from '@/voice/account-feature'
import { voiceOfComputers } from '@/voice/link-feature'
import { widgetsOfAccount } from '@/widgets/account-feature'

/** What begins and ends with an account. */
connectAccountFeatures([
  widgetsOfAccount,
  notificationsOfAccount,
  updatesOfAccount,
  deviceLinkOfAccount,
  skeinOfAccount,
  filesOfAccount,
  resourcesOfAccount,
  pluginsOfAccount,
  modelsOfAccount,
  voiceOfAccount,
  sessionsOfAccount,
  chatOfAccount,
  companionsOfAccount,
  homeOfAccount,
  remoteDesktopOfAccount,
])

/** What computers push to a feature, and what it keeps of them. */
connectLinkFeatures([resourcesOfComputers, modelsOfComputers, sessionsOfComputers, voiceOfComputers, skeinOfComputers])

drawCardIntentsWith(
  lazy(async () => ({ default: (await import('@/plugins/screen/requests/native-intent')).PluginNativeIntent })),
)

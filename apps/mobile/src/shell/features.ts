/*
 * Does its work on import and exports nothing: it registers the account part of the features in
 * one list and sets the component that draws card intents. A module that relies on either must
 * import it for its side effect, as the test beside it does.
 */
import { lazy } from 'react'
import { connectAccountFeatures } from '@/auth/account-features'
import { chatOfAccount } from '@/chat/account-feature'
import { companionsOfAccount } from '@/companions/account-feature'
import { deviceLinkOfAccount } from '@/device-link/account-feature'
import { filesOfAccount } from '@/files/account-feature'
import { homeOfAccount } from '@/home/account-feature'
import { modelsOfAccount } from '@/models/account-feature'
import { pluginsOfAccount } from '@/plugins/account-feature'
import { drawCardIntentsWith } from '@/plugins/cards/card-intents'
import { remoteDesktopOfAccount } from '@/remote-desktop/account-feature'
import { resourcesOfAccount } from '@/resources/account-feature'
import { sessionsOfAccount } from '@/sessions/account-feature'
import { notificationsOfAccount } from '@/settings/notifications/account-feature'
import { updatesOfAccount } from '@/settings/updates/account-feature'
import { skeinOfAccount } from '@/skein/account-feature'
import { voiceOfAccount } from '@/voice/account-feature'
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

// React.lazy wants a default export and native-intent has a named one, so the loader wraps it. The
// import runs when the component is first rendered, not at registration, which keeps that code out
// of the start.
drawCardIntentsWith(
  lazy(async () => ({ default: (await import('@/plugins/screen/requests/native-intent')).PluginNativeIntent })),
)

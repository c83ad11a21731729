import type { BackgroundNotifications } from './background-notifications-types'
import { findNativeModule } from './native-module.node'

/** Tests provide the module before they load what uses it. */
export const backgroundNotifications = findNativeModule<BackgroundNotifications>('ZephynChatNotifications')

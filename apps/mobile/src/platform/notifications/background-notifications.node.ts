import { findNativeModule } from '../device/native-module.node'
import type { BackgroundNotifications } from './background-notifications-types'

/** Tests provide the module before they load what uses it. */
export const backgroundNotifications = findNativeModule<BackgroundNotifications>('ZephynChatNotifications')

/*
 * Looks the native module up once, when this module is loaded.
 */
import type { BackgroundNotifications } from './background-notifications-types'
import { findNativeModule } from './native-module'

export const backgroundNotifications = findNativeModule<BackgroundNotifications>('ZephynChatNotifications')

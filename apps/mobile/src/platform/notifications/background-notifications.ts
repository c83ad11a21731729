import { findNativeModule } from '../device/native-module'
import type { BackgroundNotifications } from './background-notifications-types'

export const backgroundNotifications = findNativeModule<BackgroundNotifications>('ZephynChatNotifications')

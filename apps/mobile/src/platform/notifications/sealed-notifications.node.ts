import { findNativeModule } from '../device/native-module.node'
import type { SealedNotifications } from './sealed-notifications-types'

/** Tests provide the module before they load what uses it. */
export const sealedNotifications = findNativeModule<SealedNotifications>('ZephynSealedNotifications')

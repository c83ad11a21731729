/*
 * Looks up the device's native module for sealed notifications by name.
 */
import { findNativeModule } from '../device/native-module'
import type { SealedNotifications } from './sealed-notifications-types'

export const sealedNotifications = findNativeModule<SealedNotifications>('ZephynSealedNotifications')

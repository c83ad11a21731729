import type { IncomingShareModule } from './incoming-shares-types'
import { findNativeModule } from './native-module'

/** Null where nothing can be shared into this build of the app. */
export const findIncomingShares = (): IncomingShareModule | null =>
  findNativeModule<IncomingShareModule>('ZephynIncomingShare')

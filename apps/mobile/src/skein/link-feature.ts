/*
 * Has `bindMobileSkeinSharing` called when the computers' link connects.
 */
import type { LinkFeature } from '@/device-link/link-features'
import { bindMobileSkeinSharing } from './sharing/memberships'

export const skeinOfComputers: LinkFeature = { connect: bindMobileSkeinSharing }

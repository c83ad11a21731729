/*
 * Connects schedule events and schedule indexes to the life of a linked computer: a pushed event
 * goes to the event store under its source, and each change of the link drops or revives what was
 * kept for that device.
 */
import type { LinkFeature } from '@/device-link/link-features'
import { remoteScheduleEventStore } from './schedules/remote-schedule-event-store'
import {
  invalidateOfflineScheduleIndexFailureFor,
  invalidateScheduleIndexesAfterLinkRecovery,
  invalidateScheduleIndexForDevice,
} from './schedules/schedule-index-cache'

export const resourcesOfComputers: LinkFeature = {
  pushes: {
    'tamber:schedule:event': {
      to: ({ source, data }) => remoteScheduleEventStore.apply(source, data),
      andSessions: true,
    },
  },
  evict: invalidateScheduleIndexForDevice,
  purge(deviceId) {
    remoteScheduleEventStore.clearDevice(deviceId)
    remoteScheduleEventStore.clearDeviceMirrorInvalidation(deviceId)
  },
  markOffline: remoteScheduleEventStore.invalidateDeviceMirrors,
  // Unlike `purge` this leaves the events alone and lifts just the marks set against the device.
  restore(deviceId) {
    remoteScheduleEventStore.clearDeviceMirrorInvalidation(deviceId)
    invalidateOfflineScheduleIndexFailureFor(deviceId)
  },
  recover: invalidateScheduleIndexesAfterLinkRecovery,
}

import type { ComponentType } from 'react'
import { AboutGroup } from './about/about-group'
import { AppearanceGroup } from './appearance/appearance-group'
import { HandheldGroup } from './handheld/handheld-group'
import { NotificationsGroup } from './notifications/notifications-group'
import { RelayGroup } from './own-relay/relay-group'
import { SkeinGroup } from './own-relay/skein-settings-group'
import { PrivacyGroup } from './privacy/privacy-group'
import { SharedTasksGroup } from './sharing/shared-tasks-group'
import { SupportGroup } from './support-group'
import { VersionGroup } from './updates/manual/version-group'
import { VoiceGroup } from './voice/voice-group'

/**
 * The groups of the settings screen, from top to bottom. A feature adds its own here. Each is a component without
 * properties that draws a `SettingsGroup`, or nothing where this device or account can't do it.
 */
export const SETTINGS_GROUPS: readonly ComponentType[] = [
  AppearanceGroup,
  NotificationsGroup,
  VoiceGroup,
  SharedTasksGroup,
  RelayGroup,
  SkeinGroup,
  HandheldGroup,
  PrivacyGroup,
  AboutGroup,
  VersionGroup,
  SupportGroup,
]

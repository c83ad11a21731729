export { HandheldSettingsScreen as default } from '@/settings/handheld/handheld-settings-screen'

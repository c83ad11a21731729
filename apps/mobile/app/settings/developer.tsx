export { DeveloperSettingsScreen as default } from '@/settings/developer/developer-settings-screen'

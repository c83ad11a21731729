export { RenameSelfDeviceScreen as default } from '@/settings/device-name/rename-self-device-screen'

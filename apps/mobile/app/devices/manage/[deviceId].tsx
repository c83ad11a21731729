export { DeviceInformationScreen as default } from '@/home/screens/devices/device-information-screen'

export { DeviceManagementScreen as default } from '@/home/screens/devices/device-management-screen'

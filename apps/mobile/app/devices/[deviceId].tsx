export { DeviceDetailScreen as default } from '@/home/screens/devices/device-detail-screen'

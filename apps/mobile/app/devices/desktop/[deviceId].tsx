export { RemoteDesktopScreen as default } from '@/remote-desktop/remote-desktop-screen'

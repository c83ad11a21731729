export { RemoteFileBrowserScreen as default } from '@/files/browser/remote-file-browser-screen'

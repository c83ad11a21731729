export { RemoteFilePreviewScreen as default } from '@/files/preview/remote-file-preview-screen'

export { RemoteCollectionScreen as default } from '@/home/screens/collections/remote-collection-screen'

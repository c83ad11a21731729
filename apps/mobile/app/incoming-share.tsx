export { IncomingShareScreen as default } from '@/share/incoming-share-screen'

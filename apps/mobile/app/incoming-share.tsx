export { IncomingShareScreen as default } from '@/incoming-shares/screen/incoming-share-screen'

export { NotFoundScreen as default } from '@/shell/navigation/not-found-screen'

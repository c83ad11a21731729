export { RemoteResourceResolverScreen as default } from '@/sessions/resource-sessions/remote-resource-resolver-screen'

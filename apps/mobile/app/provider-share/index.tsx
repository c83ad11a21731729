export { ProviderShareLinkScreen as default } from '@/invitations/provider-share-link-screen'

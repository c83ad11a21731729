export { ProviderShareInvitationPage as default } from '@/shell/incoming-links/invitation-page'

export { ChatInvitationPage as default } from '@/shell/incoming-links/invitation-page'

export { SharedTaskInvitationPage as default } from '@/shell/incoming-links/invitation-page'

export { RelayJoinPage as default } from '@/shell/incoming-links/invitation-page'

export { RelayJoinScreen as default } from '@/settings/own-relay/relay-join-screen'

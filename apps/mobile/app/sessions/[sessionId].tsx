export { SessionScreen as default } from '@/shell/navigation/session-route'

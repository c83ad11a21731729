export { NewRemoteSessionScreen as default } from '@/sessions/new-session/screen/new-session-screen'

export { SharedSessionScreen as default } from '@/sessions/shared-tasks/screen/shared-session-screen'

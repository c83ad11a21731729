export { AuthReturnScreen as default } from '@/auth/accounts/auth-return-screen'

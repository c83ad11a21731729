export { AccountDeletionScreen as default } from '@/auth/accounts/account-deletion-screen'

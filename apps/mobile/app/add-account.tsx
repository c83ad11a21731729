export { AddAccountScreen as default } from '@/auth/accounts/add-account-screen'

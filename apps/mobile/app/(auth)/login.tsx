export { LoginRoute as default } from '@/auth/login/login-route'

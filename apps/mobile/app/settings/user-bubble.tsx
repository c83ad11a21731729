export { UserBubblePage as default } from '@/settings/user-bubble/user-bubble-page'

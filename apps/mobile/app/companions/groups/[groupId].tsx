export { BotGroupChatRoute as default } from '@/chat/group-screen/group-screen'

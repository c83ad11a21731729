export { CompanionDirectMessages as default } from '@/companions/direct/companion-direct-messages'

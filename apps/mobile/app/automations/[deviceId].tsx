export { LegacyAutomationsRedirect as default } from '@/shell/navigation/legacy-automations-redirect'

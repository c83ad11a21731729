export { redirectSystemPath } from '@/shell/incoming-links/redirect-system-path'

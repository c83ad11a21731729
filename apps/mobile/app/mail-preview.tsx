export { MailPreviewScreen as default } from '@/sessions/mail-preview/mail-preview-screen'

import { installScriptErrorGuard } from '@/shell/startup/script-error-guard'

installScriptErrorGuard()

export { RootLayout as default } from '@/shell/root-layout'

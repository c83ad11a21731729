// First, so that an error in any other module is written down.
import '@/shell/startup/prepare-runtime'

export { RootLayout as default } from '@/shell/root-layout'

export { PluginListScreen as default } from '@/plugins/screen/plugins-screen'

/** With what the bridge of a plugin's page begins. */
export interface BridgeStart {
  kind: 'page' | 'settings'
  pageId: string
  pluginId: string
  theme: BridgeTheme
}
export interface BridgeTheme {
  scheme: 'light' | 'dark'
  /** By the names that plugins know them by. */
  colors: Record<string, string>
}

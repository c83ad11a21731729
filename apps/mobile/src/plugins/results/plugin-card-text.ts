/** Cards are drawn as words: what Markdown had to escape stands there as it was meant. */
export const pluginCardPlainText = (markdown: string): string => markdown.replace(/\\([\\`*_{}[\]()<>#+.!|~-])/g, '$1')

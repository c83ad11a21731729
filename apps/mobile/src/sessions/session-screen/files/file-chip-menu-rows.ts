import type { ChatPathTarget } from '../../rich-text/links/chat-file-path-context'

export type FileChipAction = 'open' | 'sendToSession' | 'copyPath' | 'share'

/** What can be done with a path that the conversation mentions. */
export function chatFileChipMenuRows({ kind }: ChatPathTarget): { key: FileChipAction; label: string }[] {
  const open = kind === 'file' ? 'quickPreview' : 'openBrowser'
  const keys: FileChipAction[] = ['open', 'sendToSession', 'copyPath', ...(kind === 'file' ? (['share'] as const) : [])]
  return keys.map((key) => ({ key, label: `composer.attachments.fileMenu.${key === 'open' ? open : key}` }))
}

export function chatFileChipMenuTitle({ relPath, absPath }: ChatPathTarget): string {
  const path = relPath ?? absPath
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? path
}

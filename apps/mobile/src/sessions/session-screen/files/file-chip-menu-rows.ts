/*
 * Decides which actions a mentioned path offers and what its menu is called, leaving handlers,
 * icons and translated words to the sheet.
 */
import type { ChatPathTarget } from '../../rich-text/links/chat-file-path-context'

export type FileChipAction = 'open' | 'revealInBrowser' | 'sendToSession' | 'copyPath' | 'share'

/** What can be done with a path that the conversation mentions. */
export function chatFileChipMenuRows({ kind, relPath }: ChatPathTarget): { key: FileChipAction; label: string }[] {
  const isFile = kind === 'file'
  // Without a relPath there is no folder to lead to, so such a file keeps its other rows but loses
  // this one.
  const reveal = isFile && relPath !== null ? (['revealInBrowser'] as const) : []
  const share = isFile ? (['share'] as const) : []
  const keys: FileChipAction[] = ['open', ...reveal, 'sendToSession', 'copyPath', ...share]
  const open = isFile ? 'quickPreview' : 'openBrowser'
  return keys.map((key) => ({ key, label: `composer.attachments.fileMenu.${key === 'open' ? open : key}` }))
}

/**
 * Takes the last part that is not empty, with either kind of slash: "src/a/b.ts" gives "b.ts" and
 * "C:\work\" gives "work". A bare "/" has no such part and is returned whole.
 */
export function chatFileChipMenuTitle({ relPath, absPath }: ChatPathTarget): string {
  const path = relPath ?? absPath
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? path
}

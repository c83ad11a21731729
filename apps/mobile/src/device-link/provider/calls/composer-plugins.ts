import { expandWispCommand, parseWispCommandWord, splitWispDirective } from 'tamber-shared/composer'
import type { ComposerPlugin } from 'tamber-shared/records'
import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import { z } from 'zod'

export const composerPluginListSchema = z.array(
  z.looseObject({
    manifest: z.looseObject({
      id: z.string().min(1),
      name: z.string().min(1),
      command: z.string().min(1).max(32).regex(/^\S+$/).optional(),
      tools: z
        .array(
          z.looseObject({
            name: z.string(),
            description: z.string(),
            parameters: z.record(z.string(), z.unknown()).optional(),
          }),
        )
        .optional(),
    }),
    enabled: z.boolean(),
    namespace: z.string().min(1).nullish(),
    instanceKey: z.string().min(1).max(167).optional(),
    iconDataUrl: z.string().optional(),
  }),
)

/** The host is older than its plugins' commands. */
export function isComposerPluginCatalogUnsupportedError(error: unknown): boolean {
  // Some hosts say the code without its brackets.
  const code = remoteErrorCode(error) ?? /^[A-Z_]+(?=\s|$)/.exec(plainText(error))?.[0]
  return isChannelRefused({ code })
}

function plainText(error: unknown): string {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : ''
  return text.replace(/^Error invoking remote method '[^']*': Error:\s*/, '').trim()
}

/** Directives are commands that were expanded already. */
export const startsWithPluginCommand = (text: string): boolean =>
  !!parseWispCommandWord(text) && !splitWispDirective(text)

/** Turns "$word …" into what the agent reads, with the plugins of this working directory. */
export async function expandPluginText(text: string, listPlugins: () => Promise<ComposerPlugin[]>): Promise<string> {
  if (!startsWithPluginCommand(text)) return text
  try {
    return expandWispCommand(text, await listPlugins())
  } catch (error) {
    if (isComposerPluginCatalogUnsupportedError(error)) return text
    throw error
  }
}

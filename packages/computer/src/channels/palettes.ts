/*
 * Fills the lists a message composer offers: agent commands, desktop commands, files to mention
 * and entries from the plugins. The command lists are fixed, whereas files are read from the
 * working folder on each request. The file scan is the only one that takes options.
 */
import { HOST } from 'tamber-shared/channels'
import { basename, extname } from '../paths.ts'
import { fields, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const builtin = (name: string, description: string) => ({ kind: 'agent-builtin', name, description })

/** What a message can begin with or mention. */
export const paletteChannels: ChannelGroup = ({ files, plugins }) => [
  serve(HOST.listAgentCommands, () => ({
    success: true,
    commands: [builtin('compact', 'Shorten the conversation'), builtin('review', 'Look over the latest changes')],
  })),
  serve(HOST.listDesktopCommands, () => ({
    success: true,
    commands: [
      { kind: 'desktop', name: 'learn', description: 'Make a skill of this task' },
      ...['goal', 'side'].map((name) => ({ kind: 'desktop', name })),
    ],
  })),
  serve(HOST.scanAtResources, async ([, options]) => {
    const { workingDir, cap, query } = fields(options, 'options')
    const most = wholeNumber(cap ?? 2_000, 'cap', 1, 10_000)
    // Asks for one path more than wanted, to learn whether there are others. With a cap of 2, a
    // third path sets truncated and is never sent along with two others.
    const paths = await files.files(text(workingDir, 'workingDir'), most + 1)
    const wanted = typeof query === 'string' ? query.toLowerCase() : ''
    // The query ignores case and matches anywhere in the path, folders included. A file without an
    // extension gets the type 'file'.
    const items = paths
      .filter((path) => path.toLowerCase().includes(wanted))
      .map((relPath) => ({ type: extname(relPath).slice(1) || 'file', name: basename(relPath), relPath }))
    return { success: true, items: items.slice(0, most), truncated: paths.length > most }
  }),
  serve('wisps:composer-list', () => plugins.forComposer()),
]

/*
 * Goes through the files sent with the message and answers with a line on the kind and size of
 * each.
 */
import type { Scene } from '../scene.ts'

const KB = 1_024

export const lookAtSentFiles: Scene = {
  words: /(?:)/,
  about: 'a photo or file   it looks at what came with the message',
  async play(turn) {
    const lines: string[] = []
    for (const { name, path, mimeType, size } of turn.sentFiles) {
      const kind = mimeType.startsWith('image/') ? 'a picture' : mimeType.startsWith('text/') ? 'a text' : 'a file'
      // Only a text is really read; for a picture or another file the result is its type and size.
      const { output } = await turn.use('Read', { file_path: path }, async () =>
        kind === 'a text' ? turn.desktop.files.read(path) : `${mimeType}, ${size} bytes`,
      )
      const beginning = kind === 'a text' ? `, which begins with “${output.trim().split('\n')[0]}”` : ''
      // Sizes are rounded up, so 1 byte counts as 1 KB and 1,025 bytes as 2 KB.
      lines.push(`- \`${name}\`: ${kind} of ${Math.ceil(size / KB)} KB${beginning}`)
    }
    await turn.say(`I have what you sent:\n\n${lines.join('\n')}`, { isLast: true })
  },
}

/*
 * Adds the user's request as a bullet at the end of a text file, then reads the file again to
 * quote its last three lines.
 */
import type { Scene } from '../scene.ts'

export const changeFile: Scene = {
  words: /\b(edit|change|add|write|fix|note|update)\b/i,
  about: '"edit", "add"     it writes a note into the file that the message names, or into the README',
  async play(turn) {
    const path = /[\w./-]+\.(?:md|txt)\b/.exec(turn.request)?.[0] ?? 'README.md'
    await turn.think(`This belongs into ${path}.`)
    const { output, failed } = await turn.read(path)
    const note = `- ${turn.request.replace(/\s+/g, ' ').trim()}\n`
    // The last line serves as the anchor of the edit. A failed read or an empty file gives ''
    // here, which leads to the branch that begins with a heading.
    const lastLine = failed ? '' : (output.trimEnd().split('\n').at(-1) ?? '')
    // After "- fern" the note follows directly; after "Some text" a blank line comes first, so
    // that a new list begins.
    const change = lastLine
      ? await turn.edit(path, `${lastLine}\n`, `${lastLine}\n${lastLine.startsWith('- ') ? '' : '\n'}${note}`)
      : await turn.edit(path, '', `# Notes\n\n${note}`)
    if (change.failed) return void (await turn.say(`I left \`${path}\` as it is: ${change.output}`, { isLast: true }))
    const { output: now } = await turn.read(path)
    const tail = now.trimEnd().split('\n').slice(-3).join('\n')
    await turn.say(`\`${path}\` now ends with:\n\n\`\`\`\n${tail}\n\`\`\``, { isLast: true })
  },
}

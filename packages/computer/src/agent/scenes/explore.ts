/*
 * Answers a question from what a search of the project finds. topicsOf picks up to three words,
 * which are searched one after the other, and the first with a hit is answered with quoted lines
 * and ends the turn. If none has a hit, the answer is the project's description and its list of
 * files.
 */
import type { Scene } from '../scene.ts'

/**
 * Compared in lower case. Shorter words need no entry, because topicsOf takes plain words only
 * from four characters on.
 */
const COMMON_WORDS = new Set(
  'about after again could does file files from have here into just like look make many more need please project should show tell than that them then there these they this what when where which while with would your'.split(
    ' ',
  ),
)

/** Looks for what the question is about; without a trace of it, at the project as a whole. */
export const explore: Scene = {
  words: /(?:)/,
  about: 'anything else     it looks through the project and answers from what it finds',
  async play(turn) {
    await turn.think('I should look at the project before I say anything about it.')
    for (const word of topicsOf(turn.request)) {
      const { output } = await turn.search(word)
      const lines = output.split('\n').filter(Boolean)
      // A word that is found nowhere gives way to the next one.
      if (lines.length === 0 || output === '(no output)') continue
      // Each hit reads as path, line number and text with colons between. The set keeps the order
      // of the hits, so the first file found is the one that gets quoted.
      const places = [...new Set(lines.map((line) => line.split(':')[0] as string))]
      const [place] = places as [string]
      const { output: source } = await turn.read(place)
      // Quotes at most four hits of that file. Joining the rest again keeps colons in the text:
      // "src/a.ts:3:const x: number" becomes "const x: number".
      const found = lines
        .filter((line) => line.startsWith(`${place}:`))
        .slice(0, 4)
        .map((line) => line.split(':').slice(2).join(':').trim())
      const others = places.slice(1, 4).map((path) => `\`${path}\``)
      await turn.say(
        [
          `**${word}** stands in \`${place}\` (${source.trimEnd().split('\n').length} lines):`,
          `\`\`\`\n${found.join('\n')}\n\`\`\``,
          others.length > 0 ? `It is mentioned in ${others.join(', ')} too.` : 'Nothing else mentions it.',
        ].join('\n\n'),
        { isLast: true },
      )
      return
    }
    const { output: listing } = await turn.list()
    const names = listing.split('\n').filter(Boolean)
    const readme = names.find((name) => /^readme/i.test(name))
    const text = readme ? (await turn.read(readme)).output : ''
    // The first line that is neither blank nor a heading. Without a readme the text is empty,
    // nothing is found and the fallback sentence is used.
    const description = text.split('\n').find((line) => line.trim() && !line.startsWith('#'))
    const entries = names.map((name) => `- \`${name}\``).join('\n')
    await turn.say(`${description ?? 'This project has no description yet.'}\n\nIt holds:\n\n${entries}`, {
      isLast: true,
    })
  },
}

/** Longer words say more; names in code marks say most. */
function topicsOf(text: string): string[] {
  const marked = [...text.matchAll(/`([^`\n]{2,60})`/g)].map(([, name]) => name as string)
  const words = text.match(/[\p{L}\d_-]{4,}/gu) ?? []
  const fitting = words.filter((word) => !COMMON_WORDS.has(word.toLowerCase())).sort((a, b) => b.length - a.length)
  // The set drops repeats but keeps the order, marked names first. "does the `clock` handle
  // timezones" gives clock, timezones, handle: "does" is too common and "the" too short.
  return [...new Set([...marked, ...fitting])].slice(0, 3)
}

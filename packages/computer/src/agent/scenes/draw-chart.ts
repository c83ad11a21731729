/*
 * Counts the lines of up to eight tracked files, draws them as bars in an SVG, writes that into
 * the project and shows it in the answer.
 */
import type { Scene } from '../scene.ts'

const BAR_HEIGHT = 26
const WIDTH = 640

/** A drawing of how long each file is. */
function barChart(rows: readonly { name: string; value: number }[]): string {
  // The 1 keeps the division below sound: without rows the maximum would be -Infinity, and with
  // only empty files it would be 0.
  const largest = Math.max(...rows.map(({ value }) => value), 1)
  const bars = rows.map(({ name, value }, at) => {
    // Rows are 38 apart, so the bars begin at 16, 54, 92 and so on.
    const top = 16 + at * (BAR_HEIGHT + 12)
    // These characters would break the markup of the SVG, so they are dropped from the name.
    const label = name.replace(/[&<]/g, '')
    // The largest value gets a bar of 354, half of it one of 179. The number stands 10 to the
    // right of the bar's end: 200 + 179 + 10 = 389. The 4 keeps a bar visible for an empty file.
    return `<text x="16" y="${top + 18}" fill="#55505a">${label}</text>
<rect x="200" y="${top}" width="${Math.round((value / largest) * 350) + 4}" height="${BAR_HEIGHT}" rx="6" fill="#2f7d55"/>
<text x="${Math.round((value / largest) * 350) + 214}" y="${top + 18}" fill="#262626">${value}</text>`
  })
  // Two rows give 96; the second bar ends at 80, which leaves 16 below as there is above.
  const height = 20 + rows.length * (BAR_HEIGHT + 12)
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${height}" viewBox="0 0 ${WIDTH} ${height}" font-family="sans-serif" font-size="15"><rect width="100%" height="100%" fill="#fff"/>${bars.join('\n')}</svg>\n`
}

export const drawChart: Scene = {
  words: /\bchart\b|\bpicture\b/i,
  about: '"chart"           it draws a picture of the project and shows it',
  async play(turn) {
    const { files } = turn.desktop
    await turn.think('A picture says this best. I count the lines of each file first.')
    const { output } = await turn.look('git ls-files | head -8 | xargs wc -l')
    // wc pads its numbers, so leading spaces are skipped: "  12 src/a.ts" gives 12 and the path.
    // With several files it adds a "total" line, which would dwarf the other bars and is filtered
    // out.
    const rows = [...output.matchAll(/^\s*(\d+) (.+)$/gm)]
      .map(([, value, name]) => ({ name: name as string, value: Number(value) }))
      .filter(({ name }) => name !== 'total')
    const path = 'charts/lines.svg'
    await turn.use('Write', { file_path: path, content: '…' }, async () => {
      await files.write(path, barChart(rows), turn.folder)
      return `Wrote ${path}`
    })
    await turn.say(`Lines in each file:\n![Lines in each file](${path})\nThe drawing lies in \`${path}\`.`, {
      isLast: true,
    })
  },
}

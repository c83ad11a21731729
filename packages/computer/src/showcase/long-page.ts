const terms = (count: number) => Array.from({ length: count }, (_, at) => `x_{${at}}`).join(' + ')
const LETTERS = 'abcdefghijklmnopqrstuvwxyz'
const SECTIONS = 30

/** A document that is hard on a narrow screen: formulas and a table wider than it, and a long way down. */
export const markdownPreviewFixture = [
  '# Markdown reading fixture\n',
  'A short formula stands in its line: $x^2 + y^2 = z^2$.\n',
  `A wide one does too: $\\frac{${terms(32)}}{2} = \\mathrm{INLINEEND}$, and the text goes on behind it.\n`,
  `## Wide formula\n\n$$\n${terms(24)} = \\mathrm{END}\n$$\n`,
  '## Wide table\n',
  '| Name | Description | Long value | Status |\n| --- | --- | --- | --- |',
  `| A | Markdown table wrapping | ${LETTERS}0123456789${LETTERS} | Complete |\n`,
  ...Array.from(
    { length: SECTIONS },
    (_, at) =>
      `## Section ${at + 1}\n\nReading paragraph ${at + 1}. Scroll down with a slight drift to the side: the page stays. A swipe to the side in this paragraph leads to another file, and a long press selects the text.\n`,
  ),
].join('\n')

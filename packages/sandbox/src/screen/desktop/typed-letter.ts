const PLAIN: Record<string, string> = {
  ...{ Minus: '-_', Equal: '=+', BracketLeft: '[{', BracketRight: ']}', Backslash: '\\|', Semicolon: ';:' },
  ...{ Quote: `'"`, Backquote: '`~', Comma: ',<', Period: '.>', Slash: '/?', Space: '  ' },
  ...{ Enter: '\n\n', Tab: '\t\t' },
}
const SHIFTED_DIGITS = ')!@#$%^&*('

/** What a key writes on an American keyboard; null for those that write nothing. */
export function typedLetter(code: string, shift: boolean): string | null {
  const letter = /^Key(.)$/.exec(code)?.[1]
  if (letter) return shift ? letter : letter.toLowerCase()
  const digit = /^Digit(.)$/.exec(code)?.[1]
  if (digit) return (shift && SHIFTED_DIGITS[Number(digit)]) || digit
  return PLAIN[code]?.[shift ? 1 : 0] ?? null
}

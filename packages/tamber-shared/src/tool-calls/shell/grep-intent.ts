/*
 * Finds what a grep-like command looks for and where. Option values are set aside first, so that
 * the remaining operands are the pattern and the places; an explicit `-e` pattern moves the places
 * forward by one. Null is given when there is no pattern to show.
 */
import { type CommandIntent, commandIntent } from './command-intent.ts'
import { operandsOf } from './command-words.ts'

export const GREP_LIKE_COMMANDS: ReadonlySet<string> = new Set(['grep', 'egrep', 'fgrep', 'rg', 'ag'])
/** Without "-E", which only ripgrep gives a value. */
const GREP_VALUE_OPTIONS = [
  ...['-A', '-B', '-C', '-m', '-d', '-D', '-g', '-t', '-T', '-M', '-j'],
  ...['--after-context', '--before-context', '--context', '--max-count', '--max-columns', '--max-depth', '--threads'],
  ...['--glob', '--iglob', '--type', '--type-not', '--include', '--exclude', '--exclude-dir', '--ignore', '--encoding'],
]
const VALUE_OPTIONS: ReadonlySet<string> = new Set([...GREP_VALUE_OPTIONS, '-e', '--regexp'])

const isPatternFile = (word: string) =>
  /^(?:-f|--file$|--file=)/.test(word) || (/^-[A-Za-z]/.test(word) && !word.startsWith('-e') && word.includes('f'))

function explicitPattern(args: readonly string[]): string | undefined {
  for (const [index, word] of args.entries()) {
    // A missing value gives an empty string, not undefined, so grepIntent ends with null instead
    // of taking an operand as the pattern.
    if (word === '-e' || word === '--regexp') return args[index + 1] ?? ''
    if (word.startsWith('--regexp=')) return word.slice('--regexp='.length)
    if (word.startsWith('-e') && word.length > 2) return word.slice(2)
  }
  return undefined
}

/** The pattern and the place of a grep-like search, or the folder of `--files`. */
export function grepIntent(args: readonly string[]): CommandIntent | null {
  // ripgrep's `--pre` runs a program on the files it searches.
  if (args.some((word) => word.startsWith('--pre'))) return null
  const operands = operandsOf(args, VALUE_OPTIONS)
  if (args.includes('--files')) return commandIntent('list', operands[0])
  if (args.some(isPatternFile)) return null
  const target = explicitPattern(args) ?? operands[0]
  if (!target) return null
  // `grep foo src` has operands foo and src, so the path is the second. `grep -e foo src` has only
  // src, so the path is the first.
  return commandIntent('search', target, target === operands[0] ? operands[1] : operands[0])
}

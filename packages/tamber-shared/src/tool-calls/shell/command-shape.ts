import { sedFiles, sedTokensAreReadOnly, wordsHaveSideEffects } from './command-effects.ts'
import { splitTopLevel, tokenize } from './command-structure.ts'
import { commandName, operandsOf, stripPrefixTokens } from './command-words.ts'
import { GREP_LIKE_COMMANDS, grepIntent } from './grep-intent.ts'

export const MAX_COMMAND_SHAPE_LENGTH = 4_000

/** Commands that only narrow or reorder what a pipe gives them. */
const PIPE_FILTER_COMMANDS = new Set([
  ...['head', 'tail', 'sort', 'uniq', 'wc', 'cat', 'nl', 'tac', 'less', 'more', 'sed', 'cut', 'tr', 'select-object'],
  ...GREP_LIKE_COMMANDS,
])
const CUT_VALUE_OPTIONS = new Set([
  ...['-b', '-c', '-d', '-f', '--bytes', '--characters', '--delimiter', '--fields', '--output-delimiter'],
])
const COUNT_OPTIONS = new Set(['-n', '-c'])

export const beginsWithCd = (step: string | undefined) => step !== undefined && /^cd(?:\s|$)/.test(step)

function wordsOf(step: string): string[] | null {
  const tokens = tokenize(step)
  return tokens && stripPrefixTokens(tokens)
}

/** A step that only changes the folder. */
export function isCleanCdSegment(step: string): boolean {
  const words = wordsOf(step)
  return words !== null && words.length <= 2 && commandName(words[0]) === 'cd'
}

function isFilter(segment: string): boolean {
  const words = wordsOf(segment)
  if (!words || words.length === 0) return false
  const name = commandName(words[0])
  const args = words.slice(1)
  if (!PIPE_FILTER_COMMANDS.has(name)) return false
  if (GREP_LIKE_COMMANDS.has(name)) {
    const intent = grepIntent(args)
    return intent?.action === 'search' && intent.path === undefined && !wordsHaveSideEffects(words)
  }
  if (name === 'sed') return sedTokensAreReadOnly(args) && sedFiles(args).length === 0
  if (name === 'cut') return operandsOf(args, CUT_VALUE_OPTIONS).length === 0
  if (name === 'tr') return true
  return (
    !args.some((word) => /^(?:-o|--output|--log-file)/i.test(word)) &&
    operandsOf(args, COUNT_OPTIONS).every((operand) => /^[+-]?\d+$/.test(operand))
  )
}

/** The words of the one simple command that the text runs. Null when that cannot be told for certain. */
export function analyzeCommandShape(command: unknown): string[] | null {
  if (typeof command !== 'string') return null
  const text = command.trim()
  if (text === '' || text.length > MAX_COMMAND_SHAPE_LENGTH || /[`\n]|\$\(|<</.test(text)) return null
  const steps = splitTopLevel(text, ['&&', ';', '&'])
  if (!steps) return null
  while (steps.length > 1 && beginsWithCd(steps[0])) if (!isCleanCdSegment(steps.shift() as string)) return null
  if (steps.length !== 1) return null
  const [first, ...filters] = splitTopLevel(steps[0] as string, ['|']) ?? []
  if (first === undefined || !filters.every(isFilter)) return null
  const words = wordsOf(first)
  return words && words.length > 0 ? words : null
}

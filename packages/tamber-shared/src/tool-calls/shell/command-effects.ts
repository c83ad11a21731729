import { commandName, operandsOf } from './command-words.ts'

const FIND_SIDE_EFFECT_OPTIONS = new Set([
  ...['-exec', '-execdir', '-ok', '-okdir', '-delete', '-fls', '-fprint', '-fprint0', '-fprintf'],
])
const SED_ADDRESS = String.raw`(?:\d+|\$|/(?:[^/\\]|\\.)*/)`
const SED_PRINT = `(?:${SED_ADDRESS}(?:,[+~]?${SED_ADDRESS})?)?!?[pq=]`
/** Scripts that only choose lines, as `1,20p;/end/p`, without their blanks. */
const SED_READ_SCRIPT_PATTERN = new RegExp(`^${SED_PRINT}(?:;${SED_PRINT})*;?$`)
const SED_SCRIPT_OPTIONS = new Set(['-e', '--expression'])

/** Searching tools that can also run, delete or write something. */
export function wordsHaveSideEffects([first, ...args]: readonly string[]): boolean {
  switch (commandName(first)) {
    case 'find':
      return args.some((word) => FIND_SIDE_EFFECT_OPTIONS.has(word))
    case 'fd':
      return args.some((word) => word.startsWith('--exec') || (/^-[A-Za-z]/.test(word) && /x/i.test(word)))
    case 'rg':
    case 'grep':
    case 'egrep':
    case 'fgrep':
    case 'ag':
      return args.some((word) => word.startsWith('--pre'))
    case 'tree':
      return args.some((word) => /^-.*[oR]/.test(word))
    default:
      return false
  }
}

/** The files that a sed call names, behind its script. */
export function sedFiles(args: readonly string[]): string[] {
  const operands = operandsOf(args, SED_SCRIPT_OPTIONS)
  return args.some((word) => SED_SCRIPT_OPTIONS.has(word)) ? operands : operands.slice(1)
}

/** `sed -n` with one script that prints chosen lines, and no editing in place. */
export function sedTokensAreReadOnly(args: readonly string[]): boolean {
  if (!args.includes('-n')) return false
  if (args.some((word) => /^(?:-[A-Za-z]*[if]|--(?:in-place|file)(?:=|$))/.test(word))) return false
  const scripts = args.flatMap((word, index) => (SED_SCRIPT_OPTIONS.has(word) ? [args[index + 1]] : []))
  if (scripts.length > 1) return false
  const script = scripts.length === 1 ? scripts[0] : operandsOf(args)[0]
  return script !== undefined && SED_READ_SCRIPT_PATTERN.test(script.replace(/\s+/g, ''))
}

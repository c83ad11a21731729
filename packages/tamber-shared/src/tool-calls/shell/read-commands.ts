/*
 * Recognizes commands that print the contents of files and finds which files they read. The
 * command name has to be in a fixed list, and `sed`, `less` and `more` must also pass a check of
 * their arguments. Only then are the files picked out, with the options of each command taken into
 * account. The exported checks analyze a raw command themselves, while readIntent expects words
 * that are already split.
 */
import { basenameRemotePath } from '../../remote-path.ts'
import { sedFiles, sedTokensAreReadOnly, wordsHaveSideEffects } from './command-effects.ts'
import { type CommandIntent, commandIntent } from './command-intent.ts'
import { analyzeCommandShape } from './command-shape.ts'
import { commandName, operandsOf } from './command-words.ts'

const READ_COMMANDS = new Set([
  ...['cat', 'head', 'tail', 'less', 'more', 'sed', 'nl', 'tac', 'bat', 'batcat', 'jq', 'strings', 'od'],
  ...['get-content', 'gc'],
])
/**
 * Without these sets, `head -n 5 a.txt` would seem to read a file called "5". A command that has
 * no entry is treated as having no options with separate values.
 */
const VALUE_OPTIONS: Record<string, ReadonlySet<string>> = {
  head: new Set(['-n', '-c', '--lines', '--bytes']),
  tail: new Set(['-n', '-c', '-s', '--lines', '--bytes', '--pid', '--sleep-interval']),
  nl: new Set(['-b', '-d', '-f', '-h', '-i', '-l', '-n', '-s', '-v', '-w']),
  bat: new Set(['-l', '-r', '-H', '--language', '--line-range', '--style', '--theme', '--paging', '--color']),
  od: new Set(['-A', '-j', '-N', '-t', '-w']),
  strings: new Set(['-n', '-t', '-e']),
  'get-content': new Set(['-totalcount', '-tail', '-first', '-last', '-head', '-encoding', '-delimiter', '-readcount']),
}

/** Searches that also run, delete or write something; what cannot be read for certain counts as such. */
export function searchCommandHasSideEffects(command: unknown): boolean {
  if (typeof command !== 'string') return false
  const words = analyzeCommandShape(command)
  return words === null || wordsHaveSideEffects(words)
}

export function isKnownReadCommand(command: unknown): boolean {
  // Null words, from a command that could not be analyzed, count as not known to read.
  const words = analyzeCommandShape(command)
  return words !== null && wordsOnlyRead(words)
}

function wordsOnlyRead([first, ...args]: readonly string[]): boolean {
  const name = commandName(first)
  if (!READ_COMMANDS.has(name)) return false
  if (name === 'sed') return sedTokensAreReadOnly(args)
  // "+command" is run when the file is opened.
  if (name === 'less' || name === 'more') return !args.some((word) => word.startsWith('+'))
  return true
}

function filesRead(name: string, args: readonly string[]): string[] {
  if (name === 'sed') return sedFiles(args)
  // The first operand of jq is its filter, not a file.
  if (name === 'jq') return operandsOf(args).slice(1)
  if (name !== 'get-content' && name !== 'gc')
    return operandsOf(args, VALUE_OPTIONS[name === 'batcat' ? 'bat' : name] ?? new Set())
  // PowerShell ignores the case of parameter names, so `-Tail` must match "-tail". Only words with
  // a dash are lowered; paths keep their case.
  return operandsOf(
    args.map((word) => (word.startsWith('-') ? word.toLowerCase() : word)),
    VALUE_OPTIONS['get-content'],
  )
}

/** One file read, or several looked through. */
export function readIntent(words: readonly string[]): CommandIntent | null {
  if (!wordsOnlyRead(words)) return null
  const [path, ...others] = filesRead(commandName(words[0]), words.slice(1))
  // With no file, or "-" for standard input, there is nothing to name.
  if (!path || path === '-') return null
  // The base name is the target and the full path goes along; an empty base name falls back to the
  // path. For several files no name is kept.
  return others.length > 0 ? commandIntent('inspect') : commandIntent('read', basenameRemotePath(path) || path, path)
}

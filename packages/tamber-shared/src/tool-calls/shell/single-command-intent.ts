/*
 * Tells what one simple command is for. The command is split into words, and anything with side
 * effects is turned away before a handler sees it. After that the command name picks the handler:
 * special cases and name tables first, then a switch, and at last scripts, file readers and other
 * tools. Handlers read only the arguments, and null means that the command cannot be labelled.
 */
import {
  nodeIntent,
  packageRunnerIntent,
  pythonIntent,
  scriptIntent,
  toolBinaryIntent,
  toolchainIntent,
} from './check-commands.ts'
import { wordsHaveSideEffects } from './command-effects.ts'
import { type CommandIntent, commandIntent } from './command-intent.ts'
import { analyzeCommandShape } from './command-shape.ts'
import { commandName, operandsOf } from './command-words.ts'
import { githubIntent, gitIntent } from './git-intents.ts'
import { GREP_LIKE_COMMANDS, grepIntent } from './grep-intent.ts'
import { readIntent } from './read-commands.ts'
import { webFetchIntent } from './web-fetch-intent.ts'

/**
 * Values of these options are not places: in `tree -L 2 src` the only place is "src".
 */
const LIST_VALUE_OPTIONS = new Set(['-I', '--ignore', '-T', '-w', '-L', '--width', '--color', '-P'])
const FD_VALUE_OPTIONS = new Set([
  ...[
    '-e',
    '--extension',
    '-t',
    '--type',
    '-d',
    '--max-depth',
    '-E',
    '--exclude',
    '-c',
    '--color',
    '-j',
    '-S',
    '--size',
  ],
])
const SCRIPT_RUNNERS = new Set(['bash', 'sh', 'zsh', 'tsx', 'ts-node', 'ruby', 'perl', 'php'])
const SCRIPT_NAME = /\.(?:sh|bash|py|js|mjs|cjs|ts|rb|pl|ps1)$/i
/** A script that is run by its path. */
const isScriptPath = (word: string) => /[/\\]/.test(word) && SCRIPT_NAME.test(word)
/** Commands that only look, whatever their arguments. */
const INSPECTING = new Set(['wc', 'stat', 'du', 'diff', 'cmp', 'realpath', 'readlink', 'md5sum', 'sha256sum', 'shasum'])
const INSPECTING_ENVIRONMENT = new Set([
  ...['which', 'where', 'whereis', 'uname', 'whoami', 'id', 'printenv', 'df', 'free', 'uptime', 'ps', 'lsof', 'nproc'],
  ...['sw_vers', 'arch', 'locale', 'groups'],
])

function findIntent(args: readonly string[]): CommandIntent {
  // The places of find stand before its first test or action; `-H`, `-L` and `-P` may come before
  // them. `find -L src -name "*.ts"` has its first test at 2, so "src" is the place and "*.ts" the
  // target.
  const firstTest = args.findIndex((word) => /^[-(!]/.test(word) && !/^-[HLP]$/.test(word))
  const places = operandsOf(firstTest < 0 ? args : args.slice(0, firstTest))
  // One path can be shown; for several places it is left out.
  const path = places.length === 1 ? places[0] : undefined
  const at = args.findIndex((word) => /^-i?(?:name|path|regex|wholename)$/.test(word))
  return at < 0 ? commandIntent('list', path) : commandIntent('search', args[at + 1], path)
}

function fdIntent(args: readonly string[]): CommandIntent {
  // fd takes the pattern first and the place second: `fd -e ts foo src` searches for foo in src,
  // because "ts" belongs to `-e`.
  const [pattern, path] = operandsOf(args, FD_VALUE_OPTIONS)
  return pattern === undefined ? commandIntent('list') : commandIntent('search', pattern, path)
}

function listIntent(args: readonly string[]): CommandIntent {
  const places = operandsOf(args, LIST_VALUE_OPTIONS)
  return commandIntent('list', places.length === 1 ? places[0] : undefined)
}

/** PowerShell names its operands. */
function selectStringIntent(args: readonly string[]): CommandIntent | null {
  // If the name is missing, findIndex gives -1 and this returns the first argument, so callers
  // have to check that the name is there.
  const named = (name: RegExp) => args[args.findIndex((word) => name.test(word)) + 1]
  const isNamed = args.some((word) => /^-pattern$/i.test(word))
  const [first, second] = operandsOf(args)
  const pattern = isNamed ? named(/^-pattern$/i) : first
  // After a named pattern, operands are not used as the path, since operandsOf would also return
  // the pattern's own value.
  const path = args.some((word) => /^-path$/i.test(word)) ? named(/^-path$/i) : isNamed ? undefined : second
  return pattern ? commandIntent('search', pattern, path) : null
}

function scriptRunnerIntent(name: string, args: readonly string[]): CommandIntent | null {
  // The first word without a dash is the script; what follows belongs to the script and is not
  // looked at.
  const at = args.findIndex((word) => !word.startsWith('-'))
  const options = args.slice(0, at)
  const isShell = name === 'bash' || name === 'sh' || name === 'zsh'
  // Shells may have only these switches before the script, so `bash -c` is refused, as its next
  // word is code and not a file. Other runners may have no option there at all.
  if (at < 0 || !options.every((word) => isShell && /^-[elnux]+$/.test(word))) return null
  // With `-n` a shell parses the script without running it.
  return scriptIntent(args[at], options.some((word) => word.includes('n')) ? 'checkSyntax' : 'runScript')
}

function intentOfWords(words: readonly string[]): CommandIntent | null {
  const args = words.slice(1)
  // Lets `git.exe` take the same way as `git`.
  const name = commandName(words[0]).replace(/\.exe$/, '')
  const python = pythonIntent(name, args)
  // Undefined means that the handler does not apply and the search goes on. Null is already an
  // answer and ends it, so the two must not be merged; the same holds for the package runner
  // below.
  if (python !== undefined) return python
  // Stands before the name tables, so that `grep --version` is not treated as a search without a
  // pattern. Node is left to its own handler.
  if (args.length === 1 && args[0] === '--version' && name !== 'node') return commandIntent('showVersion', name)
  const runner = packageRunnerIntent(name, args)
  if (runner !== undefined) return runner
  if (GREP_LIKE_COMMANDS.has(name)) return grepIntent(args)
  if (INSPECTING.has(name)) return commandIntent('inspect')
  if (INSPECTING_ENVIRONMENT.has(name)) return commandIntent('inspectEnvironment')
  if (SCRIPT_RUNNERS.has(name)) return scriptRunnerIntent(name, args)
  switch (name) {
    case 'pwd':
    case 'get-location':
      return commandIntent('showCurrentDirectory')
    case 'ls':
    case 'tree':
    case 'dir':
    case 'get-childitem':
    case 'gci':
      return listIntent(args)
    case 'find':
      return findIntent(args)
    case 'fd':
      return fdIntent(args)
    case 'select-string':
    case 'sls':
      return selectStringIntent(args)
    case 'git':
      return gitIntent(args)
    case 'gh':
      return githubIntent(args)
    case 'curl':
    case 'wget':
      return webFetchIntent(name, args)
    case 'date':
    case 'hostname':
      // A "+" format or `-u` only changes what is printed; other arguments could set the clock or
      // the host name.
      return args.every((word) => word.startsWith('+') || word === '-u') ? commandIntent('inspectEnvironment') : null
    case 'command':
      // Without `-v` or `-V`, `command` runs the words after it.
      return args[0] === '-v' || args[0] === '-V' ? commandIntent('inspectEnvironment') : null
    case 'node':
      return args.includes('--test') ? commandIntent('test') : nodeIntent(args)
    default:
      // Tests the word as written, because `name` no longer has the folder that marks a script run
      // by its path.
      if (isScriptPath(words[0] as string)) return scriptIntent(words[0])
      // Here null from one handler does pass on to the next, so the order decides which label
      // wins.
      return readIntent(words) ?? toolBinaryIntent(words[0], args) ?? toolchainIntent(name, args)
  }
}

/** What one simple command is for; nothing for one that does more than its words tell. */
export function commandIntentFromSingleCommand(command: unknown): CommandIntent | null {
  const words = analyzeCommandShape(command)
  // The side effect check has to come first: handlers such as findIntent do not look for deleting
  // or running actions themselves.
  return words === null || wordsHaveSideEffects(words) ? null : intentOfWords(words)
}

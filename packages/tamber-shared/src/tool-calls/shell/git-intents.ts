/*
 * Maps the arguments of `git` and `gh` to an intent. For git, the global options are stepped over,
 * options that write files or start programs are refused, and the subcommand is looked up in
 * tables; where it can both list and change, its operands and options decide. For gh, topic and
 * command decide, except that `gh api` is judged by its method and fields. Null means that the
 * call cannot be told.
 */
import { type CommandIntent, type CommandIntentAction, commandIntent } from './command-intent.ts'
import { operandsOf } from './command-words.ts'
import { grepIntent } from './grep-intent.ts'

const INSPECTING = new Set([
  ...['blame', 'annotate', 'shortlog', 'describe', 'rev-parse', 'rev-list', 'cat-file', 'ls-tree', 'ls-remote'],
  ...[
    'merge-base',
    'name-rev',
    'for-each-ref',
    'show-ref',
    'whatchanged',
    'count-objects',
    'diff-tree',
    'check-ignore',
  ],
])
const CHANGING = new Set([
  ...['checkout', 'switch', 'restore', 'reset', 'merge', 'rebase', 'cherry-pick', 'revert', 'rm', 'mv', 'clean'],
  ...['fetch', 'apply', 'am', 'update-index'],
])
const SHOWN = new Map<string, CommandIntentAction>([
  ['status', 'gitStatus'],
  ['diff', 'gitDiff'],
  ['log', 'gitLog'],
  ['show', 'gitShow'],
  ['add', 'gitAdd'],
  ['commit', 'gitCommit'],
  ['pull', 'gitPull'],
  ['push', 'gitPush'],
])
/** Subcommands that show something with these first operands, and change something with others. */
const LISTING: Record<string, RegExp> = {
  stash: /^(?:list|show)$/,
  worktree: /^list$/,
  remote: /^(?:show|get-url)?$/,
  reflog: /^(?!expire|delete)/,
  bisect: /^(?:log|view|visualize)$/,
}
const REF_CHANGES = /^(?:-[dDmMcCuf]|--(?:delete|move|copy|set-upstream|unset-upstream|edit))/
const REF_LISTS = /^(?:-l|--list|--contains|--merged|--no-merged|--points-at)$/

/** Steps over the options before the subcommand. Null for settings that could run something else. */
function subcommandIndex(args: readonly string[]): number | null {
  // For `git -C dir status` the result is 2. The index can lie past the end of the arguments,
  // which gitIntent treats as no subcommand.
  let at = 0
  while (args[at]?.startsWith('-')) {
    const word = args[at] as string
    if (word === '-C' || word === '--git-dir' || word === '--work-tree') at += 2
    else if (word === '-c' && /^(?:color\.|core\.quotepath=)/i.test(args[at + 1] ?? '')) at += 2
    else if (/^(?:--no-pager|-P|--no-optional-locks|--(?:git-dir|work-tree)=.*)$/.test(word)) at += 1
    else return null
  }
  return at
}

export function gitIntent(args: readonly string[]): CommandIntent | null {
  const at = subcommandIndex(args)
  const command = at === null ? undefined : args[at]
  if (at === null || command === undefined) return null
  const rest = args.slice(at + 1)
  // These write to a file or name a program to run, which would make even a `diff` or `log` more
  // than a look.
  if (rest.some((word) => /^--(?:output|ext-diff|open-files-in-pager|upload-pack|exec)(?:=|$)/.test(word))) return null
  if (command === 'grep') {
    // For `git grep`, `-O` is the short form of `--open-files-in-pager` and can have its value
    // attached.
    const search = rest.some((word) => word.startsWith('-O')) ? null : grepIntent(rest)
    return search && commandIntent('gitGrep', search.target, search.path)
  }
  if (command === 'ls-files') return commandIntent('gitLsFiles', operandsOf(rest)[0])
  const shown = SHOWN.get(command)
  if (shown) return commandIntent(shown)
  if (INSPECTING.has(command)) return commandIntent('inspectRepository')
  if (CHANGING.has(command)) return commandIntent('modifyRepository')
  const lists = onlyLists(command, rest)
  return lists === null ? null : commandIntent(lists ? 'inspectRepository' : 'modifyRepository')
}

/** Null for a subcommand that is not known, such as an alias. */
function onlyLists(command: string, rest: readonly string[]): boolean | null {
  // The operands are enough for most subcommands: bare `git remote` lists, while bare `git stash`
  // puts changes away and so fails its pattern.
  const operands = operandsOf(rest)
  // hasOwn keeps inherited names such as "constructor" from being taken for an entry.
  if (Object.hasOwn(LISTING, command)) return LISTING[command]?.test(operands[0] ?? '') ?? null
  // With no operand these list unless an option changes something. With one they create or change
  // a ref, as in `git branch topic`, unless an option asks for a list, as in `git tag -l "v1*"`.
  if (command === 'branch' || command === 'tag')
    return operands.length === 0
      ? !rest.some((word) => REF_CHANGES.test(word))
      : rest.some((word) => REF_LISTS.test(word))
  // One operand reads a key. With two the call is left undecided instead of being called a change.
  if (command === 'config')
    return operands.length < 2 ? !rest.some((word) => /^--(?:unset|add|edit)|^-e$/.test(word)) : null
  return null
}

const GITHUB_READS = /^(?:view|list|status|diff|checks|watch)$/
const GITHUB_TOPICS = new Set(['pr', 'issue', 'run', 'repo', 'release', 'workflow', 'label', 'gist'])
const FIELD_PREFIXES = ['--raw-field=', '--field=', '-f', '-F']

/** The values that a GitHub API call sends. */
export function collectGithubApiFields(args: readonly string[]): string[] {
  // Both `--field a=1` and `-fa=1` add "a=1". A field option at the end without a value adds
  // nothing.
  const fields: string[] = []
  for (let at = 0; at < args.length; at += 1) {
    const word = args[at] as string
    if (/^(?:-[fF]|--raw-field|--field)$/.test(word)) {
      // Steps onto the value, so that one beginning with "-f" is not read as another option.
      at += 1
      if (args[at] !== undefined) fields.push(args[at] as string)
      continue
    }
    const prefix = FIELD_PREFIXES.find((candidate) => word.startsWith(candidate) && word.length > candidate.length)
    if (prefix) fields.push(word.slice(prefix.length))
  }
  return fields
}

/** A call that sends fields writes, except for a GraphQL query. */
function githubApiReads(args: readonly string[]): boolean {
  // `--input` sends a request body from a file, whatever else is given.
  if (args.some((word) => word.startsWith('--input'))) return false
  const at = args.findIndex((word) => word === '-X' || word === '--method')
  const method =
    at < 0 ? args.find((word) => /^(?:-X.|--method=)/.test(word))?.replace(/^-X|^--method=/, '') : args[at + 1]
  const fields = collectGithubApiFields(args)
  // GraphQL queries are sent by POST as well, so the method tells nothing. The text has to begin
  // with "query" or "{"; a mutation, or a call without such a field, counts as writing.
  if (args.includes('graphql')) return fields.some((field) => /^query=\s*(?:query\b|\{)/.test(field))
  // Without a method gh uses GET, but switches to POST once fields are given. So `-f state=open`
  // alone writes, and with `-X GET` it reads.
  return method === undefined ? fields.length === 0 : method.toUpperCase() === 'GET'
}

export function githubIntent(args: readonly string[]): CommandIntent | null {
  // `-R` has to be known as taking a value: in `gh -R o/r pr view 3` the topic would otherwise be
  // "o/r".
  const [topic, command] = operandsOf(args, new Set(['-R', '--repo']))
  if (topic === 'api') return commandIntent(githubApiReads(args) ? 'inspectRepository' : 'modifyRepository')
  if (topic === 'auth' && command === 'status') return commandIntent('inspectEnvironment')
  if (topic === undefined || command === undefined || !GITHUB_TOPICS.has(topic)) return null
  return commandIntent(GITHUB_READS.test(command) ? 'inspectRepository' : 'modifyRepository')
}

/*
 * Decides whether a curl or wget call counts as a mere fetch and names the address it shows. The
 * words pass a check that differs by program, and the operands left after option values are
 * removed become the target. A call that fails the check, or has no operand, yields null.
 */
import { type CommandIntent, commandIntent } from './command-intent.ts'
import { operandsOf } from './command-words.ts'

const CURL_VALUE_OPTIONS = new Set([
  ...['-H', '--header', '-A', '--user-agent', '-e', '--referer', '-m', '--max-time', '--connect-timeout', '--retry'],
  ...['-u', '--user', '-b', '--cookie', '-x', '--proxy', '-w', '--write-out', '-r', '--range', '-o', '--output'],
  ...['-X', '--request', '--retry-delay', '--retry-max-time', '--resolve', '--cacert', '--max-redirs', '--limit-rate'],
])
/** Options that send, store or configure something. */
const CURL_SIDE_EFFECTS =
  /^(?:-[A-Za-z]*[OTdFKcDJ]|--(?:remote|upload|data|form|json|config|cookie-jar|dump|trace|create|libcurl|stderr|url-query))/

const nowhere = (target: string | undefined) => target === '/dev/null' || target === '-'

function curlOnlyFetches(args: readonly string[]): boolean {
  return args.every((word, index) => {
    const value = args[index + 1]
    // This word is the value of the option before it, so it is not tested as an option. Only
    // "%output" is refused, which lets a write-out format store to a file.
    if (CURL_VALUE_OPTIONS.has(args[index - 1] ?? '')) return !word.includes('%output')
    if (/^(?:-[A-Za-z]*o|--output)$/.test(word)) return nowhere(value)
    if (/^(?:-[A-Za-z]*X|--request)$/.test(word)) return /^(?:GET|HEAD|OPTIONS)$/i.test(value ?? '')
    // Values glued to their option are refused whatever they are: "-ofile" and "--output=x" fail,
    // and so does "-XGET".
    return !CURL_SIDE_EFFECTS.test(word) && !/^(?:-[A-Za-z]*[oX].|--(?:output|request)=)/.test(word)
  })
}

/**
 * Since wget stores a file by default, this asks for a positive sign: "--spider", "-qO-", or "-O"
 * followed by "-" or "/dev/null".
 */
const wgetOnlyFetches = (args: readonly string[]) =>
  args.includes('--spider') ||
  args.some((word, index) => /^-[A-Za-z]*O(?:-)?$/.test(word) && (word.endsWith('-') || nowhere(args[index + 1])))

/** The address as people name it: without scheme, sign-in and query. */
function shownAddress(url: string): string {
  // The query goes before the sign-in, or "host?to=a@b" would shrink to "b". In full,
  // "u:p@host/a?x=1" becomes "host/a".
  return url
    .replace(/^[a-z]+:\/\//i, '')
    .replace(/[?#].*$/s, '')
    .replace(/^[^/@]*@/, '')
}

/** A download that is only looked at: nothing sent, nothing stored. */
export function webFetchIntent(name: string, args: readonly string[]): CommandIntent | null {
  const operands = operandsOf(
    args,
    name === 'curl' ? CURL_VALUE_OPTIONS : new Set(['-O', '-qO', '-T', '-t', '--header']),
  )
  const fetches = name === 'curl' ? curlOnlyFetches(args) : wgetOnlyFetches(args)
  if (!fetches || operands.length === 0) return null
  // Several operands have no single address to show, so the intent carries no target.
  return commandIntent('fetch', operands.length === 1 ? shownAddress(operands[0] as string) : undefined)
}

/*
 * Reduces the tokens of one command to the words that tell what it does, and sorts arguments into
 * options and operands. Prefixes are stepped over first, then redirections are dropped if they
 * only read input or discard or duplicate output. Null means that something was met whose effect
 * cannot be ruled out, and callers have to pass that on.
 */
import { basenameRemotePath } from '../../remote-path.ts'
import type { CommandToken } from './command-structure.ts'

const ASSIGNMENT = /^[A-Za-z_][A-Za-z0-9_]*=/
const ENV_FLAGS = new Set(['-i', '--ignore-environment', '-0', '--null', '-v', '--debug'])
const ENV_VALUE_OPTIONS = new Set(['-u', '--unset', '-C', '--chdir'])
const HARMLESS_TARGET = /^(?:\/dev\/null|&(?:\d+|-))$/

/** "/usr/bin/Python3" is python3. */
export function commandName(word: string | undefined): string {
  return word === undefined ? '' : (basenameRemotePath(word) || word).toLowerCase()
}

/** The words of a command behind assignments, `sudo` and `env`, without redirections that change nothing. */
export function stripPrefixTokens(tokens: readonly CommandToken[]): string[] | null {
  // `FOO=1 sudo env -u BAR ls 2>/dev/null` moves `at` over FOO=1 and sudo, then over env and its
  // option with value, and leaves just `ls`.
  let at = 0
  const plain = (index: number) => {
    const token = tokens[index]
    return token && !token.unquotedMeta ? token.text : null
  }
  for (let text = plain(at); text !== null && (text === 'sudo' || ASSIGNMENT.test(text)); text = plain(at)) at += 1
  if (plain(at) === 'env') {
    const end = skipEnvOptions(tokens, at + 1)
    if (end === null) return null
    at = end
  }
  return withoutRedirections(tokens.slice(at))
}

/**
 * Gives the index of the command that env runs, or the end of the tokens if there is none. An
 * option in neither set gives null, since it is unclear how many words it takes.
 */
function skipEnvOptions(tokens: readonly CommandToken[], start: number): number | null {
  let at = start
  for (;;) {
    const token = tokens[at]
    if (!token) return at
    if (token.unquotedMeta) return null
    const { text } = token
    if (text === '--') return at + 1
    if (ENV_VALUE_OPTIONS.has(text)) {
      const value = tokens[at + 1]
      if (!value || value.unquotedMeta) return null
      at += 2
    } else if (ENV_FLAGS.has(text) || /^--(?:unset|chdir)=/.test(text) || ASSIGNMENT.test(text)) at += 1
    else return text.startsWith('-') ? null : at
  }
}

function withoutRedirections(tokens: readonly CommandToken[]): string[] | null {
  const words: string[] = []
  for (let at = 0; at < tokens.length; at += 1) {
    const token = tokens[at] as CommandToken
    const { text } = token
    if (!token.unquotedMeta) {
      words.push(text)
      continue
    }
    // A quoted part hides where the operator ends, and `<(`, `>(`, `=(` start another command.
    if (token.hasQuoted || /[<>=]\(|<>/.test(text)) return null
    // A lone "<" takes the next word as its file, so both are dropped.
    if (text === '<') {
      at += 1
      if (!tokens[at] || tokens[at]?.unquotedMeta) return null
      continue
    }
    if (/^<[^<>]+$/.test(text)) continue
    // An optional digit or "&", then ">" or ">>". `2>&1` leaves the target "&1", which is
    // harmless; `>out.txt` writes a file and gives null.
    const output = /^[\d&]?>>?(.*)$/s.exec(text)
    if (!output) return null
    let target = output[1] as string
    if (target === '') {
      at += 1
      const next = tokens[at]
      if (!next || next.hasQuoted) return null
      target = next.text
    }
    if (!HARMLESS_TARGET.test(target)) return null
  }
  return words
}

/** Short options may stand together; the value then belongs to the last of them, as in `-rnA 3`. */
function takesValue(word: string, valueOptions: ReadonlySet<string>): boolean {
  if (valueOptions.has(word)) return true
  if (!/^-[A-Za-z]{2,}$/.test(word)) return false
  const letters = [...word.slice(1)].map((letter) => `-${letter}`)
  // In `-tpy` the value option comes first, so "py" is its value and the next word is not taken.
  // With no value option, findIndex gives -1, which never equals the last index.
  return letters.findIndex((option) => valueOptions.has(option)) === letters.length - 1
}

/** The arguments that are neither options nor their values. */
export function operandsOf(args: readonly string[], valueOptions: ReadonlySet<string> = new Set()): string[] {
  const operands: string[] = []
  for (let at = 0; at < args.length; at += 1) {
    const word = args[at] as string
    if (word === '--') return [...operands, ...args.slice(at + 1)]
    // A lone "-" is an operand, as it usually stands for standard input.
    if (!word.startsWith('-') || word.length === 1) operands.push(word)
    else if (takesValue(word, valueOptions)) at += 1
  }
  return operands
}

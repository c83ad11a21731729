/**
 * Cuts code into coloured pieces with one regular expression per language family. The language
 * name picks a spec with family and keywords, the family's pattern finds comments, strings,
 * numbers and words, and kindOf settles the kind of each match from its group and its neighbours.
 * Whatever gets no colour is gathered into plain tokens between the others, so nothing of the code
 * is lost. When code has grown, the settled tokens of the shorter text are kept and matching goes
 * on from their end.
 */
export type CodeTokenKind = 'plain' | 'keyword' | 'string' | 'comment' | 'number' | 'function' | 'property'

/** The texts of all tokens, one after the other, are the code. */
export interface CodeToken {
  kind: CodeTokenKind
  text: string
}

/** What lies beyond is shown plain. */
export const CODE_HIGHLIGHT_LIMITS = { maxSource: 20_000, maxTokens: 2_000 }

type CodeFamily = 'c' | 'hash' | 'sql' | 'css' | 'markup' | 'json' | 'generic'
interface CodeLanguageSpec {
  family: CodeFamily
  keywords: ReadonlySet<string>
  caseSensitive: boolean
}

const words = (text: string) => text.trim().split(/\s+/)
/**
 * All names of one call share one spec. Without case sensitivity the keywords must be given in
 * lower case, because the found word is lowered before it is looked up.
 */
const specs = (names: string, family: CodeFamily, keywords: string, caseSensitive = true) => {
  const spec = { family, keywords: new Set(keywords ? words(keywords) : []), caseSensitive }
  return words(names).map((name): [string, CodeLanguageSpec] => [name, spec])
}

const C_LIKE = `abstract as async await boolean break case catch char class const constructor continue debugger declare
  default delete do double else enum export extends false final finally float for from function get goto if implements
  import in instanceof int interface is let long namespace new null of override package private protected public readonly
  return satisfies set static struct super switch this throw throws true try type typeof undefined union unsigned var void
  while with yield`
const GO = `break case chan const continue default defer else fallthrough false for func go goto if import interface map
  nil package range return select struct switch true type var`
const RUST = `as async await break const continue crate dyn else enum extern false fn for if impl in let loop match mod
  move mut pub ref return self static struct super trait true type unsafe use where while`
const PYTHON = `and as assert async await break class continue def del elif else except False finally for from global if
  import in is lambda None nonlocal not or pass raise return True try while with yield`
const SHELL =
  'case cd do done echo elif else esac exit export fi for function if in local return set source then unset until while'
const SQL = `and alter as asc by case create delete desc distinct drop else end exists from group having in index inner
  insert into is join left like limit not null offset on or order outer primary select set table then union update values
  when where with`
const RUBY = `begin break case class def do else elsif end ensure false for if in module next nil not or require rescue
  return self then true unless until when while yield`

/**
 * A Map has no inherited names, so a language called "constructor" finds nothing here and gets the
 * generic spec.
 */
const CODE_LANGUAGE_SPECS = new Map([
  ...specs(
    'c c++ cjs cpp cs csharp dart java javascript js jsx kotlin kt mjs php scala swift ts tsx typescript',
    'c',
    C_LIKE,
  ),
  ...specs('go golang', 'c', GO),
  ...specs('rs rust', 'c', RUST),
  ...specs('json5 jsonc', 'c', 'false null true'),
  ...specs('json', 'json', 'false null true'),
  ...specs('bash sh shell zsh', 'hash', SHELL),
  ...specs('py python', 'hash', PYTHON),
  ...specs('rb ruby', 'hash', RUBY),
  ...specs('toml yaml yml', 'hash', 'false no null true yes'),
  ...specs('mysql postgres psql sql sqlite', 'sql', SQL, false),
  ...specs('css scss', 'css', '', false),
  ...specs('html svelte vue xml', 'markup', '', false),
])
const GENERIC: CodeLanguageSpec = { family: 'generic', keywords: new Set(), caseSensitive: true }

/**
 * The closing quote is optional, so a string still being written is coloured up to the end of its
 * line.
 */
const DOUBLE = String.raw`"(?:[^"\\\n]|\\.)*"?`
const SINGLE = String.raw`'(?:[^'\\\n]|\\.)*'?`
/**
 * Unlike the quoted strings, a template runs across line ends, and without its closing mark to the
 * end of the code.
 */
const TEMPLATE = '`(?:[^`\\\\]|\\\\[^])*`?'
const BLOCK_COMMENT = String.raw`\/\*(?:[^*]|\*(?!\/))*(?:\*\/)?`
const NUMBER = String.raw`(?<![\w$])[0-9][0-9a-fA-FxXoObB_.]*`
const WORD = String.raw`[\p{L}_$][\p{L}\p{N}_$]*`

/**
 * The alternatives are tried in this order at each place, so a comment or string takes in the
 * words and numbers within it. The group names are what kindOf reads.
 */
const patternOf = (comment: string, string: string, word = WORD) =>
  new RegExp(`(?<comment>${comment})|(?<string>${string})|(?<number>${NUMBER})|(?<word>${word})`, 'gu')

/**
 * The lookbehinds decide where a sign counts: a "#" in $# or ${#a} begins no comment, a quote in
 * markup begins a string only right after "=", and the "//" of a web address is no comment in
 * generic code. The (?!) of json never matches, so it has no comments.
 */
const PATTERNS: Record<CodeFamily, RegExp> = {
  c: patternOf(String.raw`\/\/.*|${BLOCK_COMMENT}`, `${DOUBLE}|${SINGLE}|${TEMPLATE}`),
  hash: patternOf(String.raw`(?<![\w$\{])#.*`, `"""[^]*?(?:"""|$)|${DOUBLE}|${SINGLE}`),
  sql: patternOf(`--.*|${BLOCK_COMMENT}`, `${DOUBLE}|${SINGLE}`),
  css: patternOf(BLOCK_COMMENT, `${DOUBLE}|${SINGLE}`, String.raw`[\p{L}_$@-][\p{L}\p{N}_$-]*`),
  markup: patternOf('<!--[^]*?(?:-->|$)', `(?<==)${DOUBLE}|(?<==)${SINGLE}`, String.raw`[\p{L}_@:][\p{L}\p{N}_.:-]*`),
  json: patternOf('(?!)', DOUBLE),
  generic: patternOf(String.raw`(?<![^\s])(?:\/\/|#).*`, `${DOUBLE}|(?<![\\p{L}\\p{N}])${SINGLE}`),
}

/** Code that was cut before, and may have grown since. */
export interface TokenizedCode {
  text: string
  tokens: readonly CodeToken[]
}

/** So far at most does a token look ahead to tell what it is. */
const LOOK_AHEAD = 20

/** The tokens at the start that stay as they are, whatever follows the code, and where they end. */
function settledTokens({ text, tokens }: TokenizedCode): { tokens: CodeToken[]; end: number } {
  let count = tokens.length
  let end = text.length
  // Drops tokens that end within the last 20 characters, and then plain ones, since the text after
  // them may turn plain too and must join them in one token. Of twenty lines "const a = 1", 240
  // characters, the last token kept is the 1 that ends at 215.
  while (count > 0 && (end >= text.length - LOOK_AHEAD || tokens[count - 1]?.kind === 'plain'))
    end -= (tokens[--count] as CodeToken).text.length
  // The array is new, so what tokenizeCode appends does not reach the earlier result; the tokens
  // in it are the same objects.
  return { tokens: tokens.slice(0, count), end }
}

/** Cuts code into the pieces that are coloured. Those of the same code when it was shorter stay the same objects. */
export function tokenizeCode(text: string, language?: string | null, shorter?: TokenizedCode | null): CodeToken[] {
  if (!text) return []
  if (text.length > CODE_HIGHLIGHT_LIMITS.maxSource) return [{ kind: 'plain', text }]
  // Only what stands before a space, comma or brace counts: "TS {1,3}" gives "ts".
  const name =
    language
      ?.trim()
      .toLowerCase()
      .split(/[\s,{]/, 1)[0] ?? ''
  const spec = CODE_LANGUAGE_SPECS.get(name) ?? GENERIC
  // Text that was changed rather than extended is cut from the start. The language is not
  // compared, so the shorter code must have been cut with the same one.
  const isGrown = shorter && text.slice(0, shorter.text.length) === shorter.text
  const { tokens, end } = isGrown ? settledTokens(shorter) : { tokens: [], end: 0 }
  let plainFrom = end
  const pattern = PATTERNS[spec.family]
  // matchAll works on a copy of the pattern that takes over this position. Lookbehinds still see
  // the characters before it, which they would not if the text were sliced.
  pattern.lastIndex = end
  for (const match of text.matchAll(pattern)) {
    const [found] = match
    const kind = kindOf(match, text, spec)
    // plainFrom stays where it is, so the word joins the plain text around it.
    if (kind === 'plain') continue
    // Room for what stands before, for this one and for the rest.
    if (tokens.length > CODE_HIGHLIGHT_LIMITS.maxTokens - 3) break
    if (match.index > plainFrom) tokens.push({ kind: 'plain', text: text.slice(plainFrom, match.index) })
    tokens.push({ kind, text: found })
    plainFrom = match.index + found.length
  }
  // Also takes the whole rest after a stop at the limit: from 1,997 tokens one more round leads to
  // 1,999, and this makes 2,000.
  if (plainFrom < text.length) tokens.push({ kind: 'plain', text: text.slice(plainFrom) })
  return tokens
}

function kindOf(match: RegExpExecArray, text: string, spec: CodeLanguageSpec): CodeTokenKind {
  const { groups = {}, index } = match
  const [found] = match
  // The first visible character after the match, so that "f (x)" is a call just like "f(x)".
  const next = /\S/.exec(text.slice(index + found.length, index + found.length + LOOK_AHEAD))?.[0]
  if (groups.comment) return 'comment'
  if (groups.string) return spec.family === 'json' && next === ':' ? 'property' : 'string'
  if (groups.number) return 'number'
  // Undefined at the start of the code, which equals none of the characters compared below.
  const previous = text[index - 1]
  switch (spec.family) {
    case 'css':
      return next === ':' ? 'property' : next === '(' ? 'function' : found.startsWith('@') ? 'keyword' : 'plain'
    case 'markup':
      // Both <a and </a name a tag.
      if (previous === '<' || (previous === '/' && text[index - 2] === '<')) return 'keyword'
      return text[index + found.length] === '=' ? 'property' : 'plain'
    default: {
      const isKeyword = spec.keywords.has(spec.caseSensitive ? found : found.toLowerCase())
      // After a dot even a keyword is a member's name: in C-like code a.delete(b) has a function
      // and a.default a property.
      if (isKeyword && previous !== '.') return 'keyword'
      if (next === '(') return 'function'
      // In the hash family a word before a colon is a key, as in "name: x" of YAML.
      return previous === '.' || (next === ':' && spec.family === 'hash') ? 'property' : 'plain'
    }
  }
}

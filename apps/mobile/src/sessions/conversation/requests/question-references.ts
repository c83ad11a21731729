/*
 * Splits a question's text into plain segments and links. One pattern finds Markdown links, inline
 * code, bare web addresses and single words; `isReference` then decides whether a target becomes a
 * link, and what it turns down goes back in as plain text. A flag carried from word to word keeps
 * the halves of a path with blanks from becoming links of their own.
 */
import { BARE_HTTP_URL_RE_SOURCE, clipBareHttpAutolinkText } from '../../rich-text/links/bare-web-links'

/** A piece of a question's text; with a target it is a link. */
export interface QuestionReferenceSegment {
  text: string
  href?: string
}

const MARKDOWN_LINK = String.raw`\[([^\]\n]+)\]\((?:<([^>\n]+)>|([^\s()]+(?:\([^\n()]*\)[^\s()]*)?))\)`
const INLINE_CODE = '`([^`\\n]+)`'
const TOKEN = '(?<=^|[\\s(（【「，、;；"\'])[^\\s，。！？；：（）【】「」、()<>[\\]`"\']+'
/**
 * The groups are read by position in `splitQuestionReferences`, so the imported source must bring
 * no capturing group of its own. Earlier alternatives win at the same place: inline code is tried
 * before a plain word.
 */
const REFERENCE = new RegExp(`${MARKDOWN_LINK}|${INLINE_CODE}|(${BARE_HTTP_URL_RE_SOURCE})|(${TOKEN})`, 'gi')

const WEB_ADDRESS = /^https?:\/\//i
const DRIVE_PATH = /^[A-Za-z]:[/\\]/
const LINE_SUFFIX = String.raw`:[1-9]\d*(?:-[1-9]\d*)?(?::[1-9]\d*)?`
const FILE_NAME = new RegExp(String.raw`^[^?#\n]+\.[A-Za-z0-9]{1,10}(?:${LINE_SUFFIX})?$`)

function isReference(candidate: string): boolean {
  if (WEB_ADDRESS.test(candidate)) return true
  // With the suffix left on, the scheme test below would take `main.ts:12` for an address with the
  // scheme `main.ts` and refuse it. Cut to `main.ts` it passes, while `mailto:x` is still refused.
  const bare = candidate.replace(new RegExp(`${LINE_SUFFIX}$`), '')
  const isDrivePath = DRIVE_PATH.test(candidate)
  const isFileUrl = candidate.startsWith('file://')
  if (/^[A-Za-z][A-Za-z0-9+.-]*:/.test(bare) && !isDrivePath && !isFileUrl) return false
  if (/^~[/\\]/.test(candidate) || /[?#\r\n]/.test(candidate)) return false
  return bare.startsWith('/') || bare.startsWith('file://') || isDrivePath || FILE_NAME.test(candidate)
}

/** A path with blanks in it looks like several; half a path must not become a link. */
function beginsSplitPath(core: string, after: string): boolean {
  // In `/docs/My Notes/a.md` the word `/docs/My` has no file ending, and the next word
  // `Notes/a.md` holds a slash without starting a path itself, so the path goes on.
  if (!(core.startsWith('/') || DRIVE_PATH.test(core)) || FILE_NAME.test(core)) return false
  const next = /^[ \t]+(\S+)/.exec(after)?.[1]
  return !!next && /[/\\]/.test(next) && !/^(?:[A-Za-z]:[/\\]|[/\\]|file:\/\/)/.test(next)
}

/** Finds the links in a question: web addresses and files on the computer. */
export function splitQuestionReferences(text: string): QuestionReferenceSegment[] {
  const segments: QuestionReferenceSegment[] = []
  const addText = (plain: string) => {
    const last = segments.at(-1)
    if (last && last.href === undefined) last.text += plain
    else if (plain) segments.push({ text: plain })
  }
  let end = 0
  let isInSplitPath = false
  for (const match of text.matchAll(REFERENCE)) {
    const [whole, label, wrapped, target, code, address, token] = match
    const between = text.slice(end, match.index)
    addText(between)
    end = match.index + whole.length
    if (token !== undefined && !WEB_ADDRESS.test(token)) {
      // Closing punctuation stays outside the link: `/tmp/a.txt.` links `/tmp/a.txt` and adds the
      // dot as text.
      const core = token.replace(/[.,;!?]+$/, '')
      const rest = token.slice(core.length)
      const goesOn: boolean = isInSplitPath && /^[ \t]+$/.test(between)
      const begins = rest === '' && beginsSplitPath(core, text.slice(end, end + MAX_LOOK_AHEAD))
      // The state lasts until a word ends like a file name, so `Notes/a.md` above stays plain and
      // the word after it is judged afresh.
      isInSplitPath = begins || (goesOn && !FILE_NAME.test(core))
      if (goesOn || begins || !core || !isReference(core)) addText(core)
      else segments.push({ text: core, href: core })
      addText(rest)
      continue
    }
    isInSplitPath = false
    const link = (wrapped ?? target)?.trim()
    if (link !== undefined) {
      if (isReference(link)) segments.push({ text: label as string, href: link })
      else addText(whole)
    } else if (code !== undefined) {
      if (isReference(code)) segments.push({ text: code, href: code })
      else addText(whole)
    } else {
      const found = clipBareHttpAutolinkText(address ?? whole, { prefix: text.slice(0, match.index) })
      if (found) segments.push({ text: found, href: found })
      addText(whole.slice(found.length))
    }
  }
  addText(text.slice(end))
  return segments
}

/** The next word is all that matters. */
const MAX_LOOK_AHEAD = 4_096

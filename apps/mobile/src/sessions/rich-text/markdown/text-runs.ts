/*
 * Groups blocks for display: neighbouring paragraphs, headings and list items are packed into text
 * runs within the limits, and other blocks, or those with a previewed image, stand as single
 * groups. A block over the limits is first split into pieces, which are then packed in order like
 * whole blocks. Three weak maps keyed by block objects carry the last grouping, the last group per
 * first block and the last split from call to call. Reuse rests on object identity, so a block
 * whose content changes must be a new object.
 */
import { isMobileMarkdownImageDirectUrl, mobileMarkdownImageAltChipText } from './markdown-images'
import type {
  MobileMarkdownBlock,
  MobileMarkdownHeading,
  MobileMarkdownImage,
  MobileMarkdownInline,
  MobileMarkdownListItem,
  MobileMarkdownParagraph,
} from './markdown-model'

export interface TextRunOptions {
  maxTextRunBlocks?: number
  maxTextRunUtf16Length?: number
  maxTextRunInlineFragments?: number
  imageRendersPreview?: (image: MobileMarkdownImage) => boolean
}

export type TextRunBlock = MobileMarkdownParagraph | MobileMarkdownHeading | MobileMarkdownListItem

export type SelectableBlocks =
  | { type: 'text_run'; key: string; blocks: TextRunBlock[]; textRunContinuation?: true }
  | { type: 'single'; key: string; block: MobileMarkdownBlock }

const SEPARATOR_LENGTH = 2

/**
 * Missing, non-finite, zero and negative limits mean no limit, and so does 0.5, which truncates to
 * 0; 2.9 counts as 2.
 */
const normalizePositiveLimit = (limit: number | undefined): number =>
  limit !== undefined && Number.isFinite(limit) && Math.trunc(limit) > 0 ? Math.trunc(limit) : Number.POSITIVE_INFINITY

/** What stands before a list item, as selectable text. */
export function listItemMarkerText({ checked, ordered, marker }: MobileMarkdownListItem): string {
  if (checked !== undefined) return checked ? '☑ ' : '☐ '
  return ordered ? `${marker} ` : '• '
}

/**
 * An image in a text run counts with the length of its chip text, not of its alt text as written.
 */
const inlineLength = (inline: MobileMarkdownInline) =>
  inline.type === 'image' ? mobileMarkdownImageAltChipText(inline.alt).length : inline.text.length

/**
 * The marker stands only before the first piece of a split item, so later pieces do not count it.
 */
const markerLength = (block: TextRunBlock) =>
  block.type === 'list_item' && !block.textRunContinuation ? listItemMarkerText(block).length : 0

const blockLength = (block: TextRunBlock) =>
  block.inlines.reduce((length, inline) => length + inlineLength(inline), markerLength(block))

const lastGroups = new WeakMap<MobileMarkdownBlock, SelectableBlocks>()

/** The group that began with this block before, when it still holds the same: then nothing has to be drawn again. */
function kept(first: MobileMarkdownBlock, group: SelectableBlocks): SelectableBlocks {
  const last = lastGroups.get(first)
  // Both groups begin with the same block object, and a single group holds nothing else.
  if (last?.type === 'single' && group.type === 'single') return last
  if (last?.type === 'text_run' && group.type === 'text_run' && last.blocks.length === group.blocks.length) {
    if (group.blocks.every((block, index) => block === last.blocks[index])) return last
  }
  lastGroups.set(first, group)
  return group
}

interface Grouping {
  blocks: readonly MobileMarkdownBlock[]
  /**
   * The three limits as one string. A grouping made under other limits cannot be continued.
   */
  limits: string
  rendersPreview: TextRunOptions['imageRendersPreview']
  groups: SelectableBlocks[]
  /** For each group the block it begins with, or -1 when that block began in the group before. */
  starts: number[]
}

/** By the first block, which a growing text keeps. */
const lastGroupings = new WeakMap<MobileMarkdownBlock, Grouping>()

/** How many groups stay as they were: all before the last one that begins with an unchanged block. */
function countSettledGroups({ blocks, starts }: Grouping, now: readonly MobileMarkdownBlock[]): number {
  let same = 0
  // Blocks are compared as objects, so a block that was parsed anew counts as changed even with
  // equal text.
  while (same < now.length && now[same] === blocks[same]) same++
  return Math.max(
    0,
    starts.findLastIndex((start) => start >= 0 && start < same),
  )
}

/**
 * Kept outside the function, so that calls without the option pass the same function object and
 * the last grouping can be reused. A caller that passes a new function each time gets everything
 * grouped anew.
 */
const rendersDirectly = ({ url }: MobileMarkdownImage) => isMobileMarkdownImageDirectUrl(url)

/**
 * Joins neighbouring texts, so that one selection can span them, and cuts what is too long for one native text. Of a text
 * that has grown, only the end is gone through.
 */
export function groupMobileMarkdownSelectableBlocks(
  blocks: readonly MobileMarkdownBlock[],
  options: TextRunOptions = {},
): SelectableBlocks[] {
  const [firstBlock] = blocks
  if (!firstBlock) return []
  const maxBlocks = normalizePositiveLimit(options.maxTextRunBlocks)
  const maxLength = normalizePositiveLimit(options.maxTextRunUtf16Length)
  const maxFragments = normalizePositiveLimit(options.maxTextRunInlineFragments)
  const limits = `${maxBlocks}/${maxLength}/${maxFragments}`
  const rendersPreview = options.imageRendersPreview ?? rendersDirectly

  const last = lastGroupings.get(firstBlock)
  const known = last?.limits === limits && last.rendersPreview === rendersPreview ? last : null
  // With 3 unchanged blocks and starts of 0, 2, -1 and 3, the last group that begins with one of
  // them has index 1. So one group stays and the work resumes at block 2, because the later groups
  // may now fill up differently. A group marked -1 is no place to resume, as it begins in the
  // middle of a block.
  const settledCount = known ? countSettledGroups(known, blocks) : 0
  // The slices are copies, so groups returned by an earlier call are not changed by the pushes
  // below.
  const groups = known?.groups.slice(0, settledCount) ?? []
  const starts = known?.starts.slice(0, settledCount) ?? []
  let run: TextRunBlock[] = []
  let length = 0
  let fragments = 0
  const close = () => {
    const [first] = run
    if (first) {
      // A run that begins with a later piece of a split block is marked as going on from the group
      // before.
      const continuation = first.textRunContinuation ? { textRunContinuation: true as const } : {}
      groups.push(kept(first, { type: 'text_run', key: `run:${first.key}`, blocks: run, ...continuation }))
    }
    run = []
    length = 0
    fragments = 0
  }
  for (let at = Math.max(0, known?.starts[settledCount] ?? 0); at < blocks.length; at++) {
    const block = blocks[at] as MobileMarkdownBlock
    if (!isTextRunBlock(block, rendersPreview)) {
      // The open run must be pushed before this block, or groups would lose the order of the
      // blocks and no longer match starts.
      close()
      starts.push(at)
      groups.push(kept(block, { type: 'single', key: block.key, block }))
      continue
    }
    for (const piece of splitOversizedTextRunBlock(block, maxLength, maxFragments)) {
      const pieceLength = blockLength(piece)
      // A function, because close() may empty the run between its two uses: the first piece of a
      // new run needs no separator.
      const separator = () => (run.length > 0 && !piece.textRunContinuation ? SEPARATOR_LENGTH : 0)
      // With a limit of 10, a run of length 4 takes no block of length 5, since 4 + 2 + 5 is 11. A
      // piece that is too long by itself still goes in, alone, as close() does nothing on an empty
      // run.
      const isFull =
        run.length >= maxBlocks ||
        length + separator() + pieceLength > maxLength ||
        fragments + piece.inlines.length > maxFragments
      if (isFull) close()
      if (run.length === 0) starts.push(piece.textRunContinuation ? -1 : at)
      length += separator() + pieceLength
      fragments += piece.inlines.length
      run.push(piece)
    }
  }
  close()
  lastGroupings.set(firstBlock, { blocks, limits, rendersPreview, groups, starts })
  return groups
}

function isTextRunBlock(
  block: MobileMarkdownBlock,
  rendersPreview: (image: MobileMarkdownImage) => boolean,
): block is TextRunBlock {
  if (block.type !== 'paragraph' && block.type !== 'heading' && block.type !== 'list_item') return false
  return !block.inlines.some((inline) => inline.type === 'image' && rendersPreview(inline))
}

/**
 * Keeps the piece objects themselves, since kept() compares a run's blocks by identity. One split
 * per block is remembered, and other limits replace it.
 */
const splits = new WeakMap<TextRunBlock, { limits: string; pieces: TextRunBlock[] }>()

function splitOversizedTextRunBlock(block: TextRunBlock, maxLength: number, maxFragments: number): TextRunBlock[] {
  if (blockLength(block) <= maxLength && block.inlines.length <= maxFragments) return [block]
  const limits = `${maxLength}/${maxFragments}`
  const known = splits.get(block)
  if (known?.limits === limits) return known.pieces
  const pieces = split(block, maxLength, maxFragments)
  splits.set(block, { limits, pieces })
  return pieces
}

function split(block: TextRunBlock, maxLength: number, maxFragments: number): TextRunBlock[] {
  const pieces: MobileMarkdownInline[][] = []
  let piece: MobileMarkdownInline[] = []
  let length = 0
  // The first piece also has to hold the marker. At least 1 is left, so a marker longer than the
  // limit does not stop the split.
  let room = Math.max(1, maxLength - markerLength(block))
  const close = () => {
    if (piece.length > 0) pieces.push(piece)
    piece = []
    length = 0
    room = maxLength
  }
  const add = (inline: MobileMarkdownInline, added: number) => {
    piece.push(inline)
    length += added
  }
  const isFull = () => length >= room || piece.length >= maxFragments
  for (const inline of block.inlines) {
    if (inline.type === 'image') {
      const added = inlineLength(inline)
      // An image is never cut. It moves to a new piece when it does not fit, and goes over the
      // limit when it is longer than a whole piece.
      if (piece.length > 0 && (length + added > room || piece.length >= maxFragments)) close()
      add(inline, added)
      if (isFull()) close()
      continue
    }
    const { text } = inline
    for (let at = 0; at < text.length; ) {
      // A surrogate pair does not fit into one remaining unit, so it begins the next piece instead
      // of going over the limit.
      if (piece.length > 0 && (isFull() || (room - length === 1 && isPair(text, at)))) close()
      const end = safeUtf16SliceEnd(text, at, room - length)
      // An inline that fits whole is passed on as the same object; only cut ones are copied.
      add(at === 0 && end === text.length ? inline : { ...inline, text: text.slice(at, end) }, end - at)
      at = end
    }
  }
  close()
  // A block that cannot be divided, such as one with a single long image, stays the same object.
  if (pieces.length < 2) return [block]
  // The first piece keeps the key and so the marker. "abcdefg" at a limit of 3 gives "abc", "def"
  // and "g", the last two with the endings ":split:1" and ":split:2" on their keys.
  return pieces.map((inlines, index) =>
    index === 0
      ? { ...block, inlines }
      : { ...block, key: `${block.key}:split:${index}`, textRunContinuation: true, inlines },
  )
}

const isHigh = (code: number) => code >= 0xd800 && code < 0xdc00
const isLow = (code: number) => code >= 0xdc00 && code < 0xe000
const isPair = (text: string, at: number) => isHigh(text.charCodeAt(at)) && isLow(text.charCodeAt(at + 1))

/** Where a piece of at most that length ends: never within a character. */
function safeUtf16SliceEnd(text: string, start: number, maxLength: number): number {
  // At least one unit is taken, or both for a pair, so the loop in split() always moves on.
  const length = Math.max(1, maxLength)
  if (length === 1 && isPair(text, start)) return start + 2
  const end = Math.min(text.length, start + length)
  // For "a😀b" and a length of 2 the end would fall between the halves of the pair, so it steps
  // back to 1 and the piece is "a".
  const isWithinPair = end < text.length && end > start && isPair(text, end - 1)
  return isWithinPair ? Math.max(end - 1, start + 1) : end
}

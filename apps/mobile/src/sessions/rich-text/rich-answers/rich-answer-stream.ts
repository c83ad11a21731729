/*
 * Builds a rich answer's document from numbered JSON lines while the text is still growing.
 * Callers pass the whole body each time; the stream reads on from its last offset, and starts over
 * if the earlier text has changed. A line is parsed, checked against the sequence and limits, then
 * carried out as an edit of the node tree; a refused line adds an issue and leaves the nodes
 * alone. The node map, parent links and root list describe one tree and must change together.
 */
import { asRecord, readInteger, type UnknownRecord } from '@/lib/read-record'
import {
  isContainerKind,
  isRichNodeKind,
  isTextKind,
  RICH_ID,
  type RichDocumentSnapshot,
  type RichNode,
  type RichNodeKind,
} from './rich-answer-nodes'

const MAX_SOURCE_LENGTH = 2_000_000
const MAX_NODES = 2_048
const MAX_DEPTH = 32
const MAX_PROPS_LENGTH = 65_536
/**
 * Caps what a single jump in the numbering can add to the issues.
 */
const MAX_GAP_ISSUES = 2_048
const MAX_ID_LENGTH = 80

/**
 * Offset is the first character not yet consumed, and sequence the highest number seen. They are
 * kept together with the issues so that a failed last line can be undone by putting one object
 * back.
 */
interface Progress {
  offset: number
  sequence: number
  issues: number
}

/** The body of one rich block, read line by line while it arrives. Each line takes effect once, with its line feed. */
export class RichAnswerStream {
  private source = ''
  private progress: Progress = { offset: 0, sequence: 0, issues: 0 }
  /** Where a last line began that failed without its line feed: more text may complete it. */
  private failedLastLine: Progress | null = null
  private isTooLong = false
  /**
   * Never goes back, not even on a reset, so an old number cannot return for a different document.
   */
  private revision = 0
  private nodes = new Map<string, RichNode>()
  /**
   * The upward links, null for a root. They mirror the children lists and serve the depth and
   * ancestor walks.
   */
  private parents = new Map<string, string | null>()
  private roots: readonly string[] = []
  /** The markdown node that a container's own text goes to. */
  private implicitTexts = new Map<string, string>()

  snapshot(): RichDocumentSnapshot {
    const issues = this.isTooLong ? Math.max(1, this.progress.issues) : this.progress.issues
    return { nodes: this.nodes, roots: this.roots, revision: this.revision, issues }
  }

  /** Takes the whole body received so far. `isFinal`: no more will come. */
  update(source: string, isFinal = false): RichDocumentSnapshot {
    // A shorter or altered body cannot be continued, so everything is rebuilt from its first line.
    if (source.slice(0, this.source.length) !== this.source) this.reset()
    else if (this.failedLastLine && source.length > this.source.length && source.length <= MAX_SOURCE_LENGTH) {
      // Also takes back the sequence number. Otherwise the completed line would look like a repeat
      // and be skipped. A refused line has changed no node, so progress is all there is to
      // restore.
      this.progress = this.failedLastLine
      this.failedLastLine = null
    }
    this.isTooLong = source.length > MAX_SOURCE_LENGTH
    if (this.isTooLong) return this.snapshot()
    this.source = source
    // Earlier snapshots hold the old map. Edits go into a copy, and nodes are replaced rather than
    // changed, so those snapshots stay as they were.
    this.nodes = new Map(this.nodes)
    // Taken after the possible rewind above, which swaps the object. The calls below update this
    // same object.
    const { progress } = this
    for (let end = source.indexOf('\n', progress.offset); end >= 0; end = source.indexOf('\n', progress.offset)) {
      this.apply(source.slice(progress.offset, end))
      this.failedLastLine = null
      progress.offset = end + 1
    }
    if (isFinal && progress.offset < source.length) this.applyLastLine(source)
    return this.snapshot()
  }

  private applyLastLine(source: string): void {
    // A copy, because applying the line changes the progress in place.
    const before = { ...this.progress }
    // False when the start of this line was already accepted without its line feed. What follows
    // is then a mere remainder, and reading it again could not give a whole line.
    const isWholeLine = before.offset === 0 || source[before.offset - 1] === '\n'
    const isAccepted = this.apply(source.slice(before.offset))
    this.failedLastLine = !isAccepted && isWholeLine ? before : null
    // Consumed even when it failed, so a second final call with the same body does not count it
    // twice.
    this.progress.offset = source.length
  }

  private reset(): void {
    this.source = ''
    this.progress = { offset: 0, sequence: 0, issues: 0 }
    this.failedLastLine = null
    this.nodes = new Map()
    this.parents = new Map()
    this.roots = []
    this.implicitTexts = new Map()
    this.revision++
  }

  private apply(line: string): boolean {
    const isAccepted = this.line(line)
    if (!isAccepted) this.progress.issues++
    return isAccepted
  }

  private line(line: string): boolean {
    // Blank lines are fine. This also covers the empty remainder left when the line feed of an
    // accepted last line comes late.
    if (!line.trim()) return true
    let operation: UnknownRecord | null
    try {
      operation = asRecord(JSON.parse(line))
    } catch {
      return false
    }
    const sequence = readInteger(operation?.seq, 1)
    if (!operation || sequence === null) return false
    const { progress } = this
    // A repeat counts as accepted but does nothing.
    if (sequence <= progress.sequence) return true
    // After 2, a line numbered 5 adds 5 - 2 - 1 = 2 issues.
    progress.issues += Math.min(sequence - progress.sequence - 1, MAX_GAP_ISSUES)
    // Recorded before the checks below, so a refused operation still uses up its number and does
    // not show up as a gap as well.
    progress.sequence = sequence

    const { id } = operation
    if (Object.hasOwn(operation, 'version') && operation.version !== 1) return false
    if (typeof id !== 'string' || !RICH_ID.test(id)) return false
    let props = readProps(operation.props, operation.kind)
    if (!props) return false
    // A style next to the properties is moved into them, unless they bring their own.
    if (asRecord(operation.style) && !Object.hasOwn(props, 'style')) {
      const style = readProps(operation.style)
      if (!style) return false
      props = { ...props, style }
    }
    const isApplied = this.carryOut(id, operation, props)
    if (isApplied) this.revision++
    return isApplied
  }

  /**
   * Returns false for an operation that cannot be done, before anything has been changed.
   */
  private carryOut(id: string, operation: UnknownRecord, props: UnknownRecord): boolean {
    const node = this.nodes.get(id)
    switch (operation.op) {
      case 'create':
        return !node && this.create(id, operation, props)
      case 'append':
        return !!node && typeof operation.text === 'string' && this.append(node, operation.text)
      case 'patch':
        // Merges one level deep: a new style replaces the whole old style, and members not named
        // stay.
        if (node) this.nodes.set(id, { ...node, props: { ...node.props, ...props } })
        return !!node
      case 'remove':
        if (node) this.remove(node)
        return !!node
      case 'move':
        return !!node && this.move(node, operation)
      default:
        return false
    }
  }

  private create(id: string, operation: UnknownRecord, props: UnknownRecord): boolean {
    const { kind, parent, index } = operation
    if (this.nodes.size >= MAX_NODES || !isRichNodeKind(kind)) return false
    const named = parent === undefined || parent === 'root' ? undefined : this.nodes.get(textForm(parent))
    // An empty parent is a way to write none.
    if (!named && parent && parent !== 'root') return false
    // A root has depth 1, so a parent at depth 32 can take no more children.
    if (named && (!isContainerKind(named.kind) || this.depth(named.id) >= MAX_DEPTH)) return false
    // The node must be in the tree before its own children are attached, since they look up its
    // kind and depth.
    this.add(id, kind, props, named?.id ?? null, index)
    this.attachOwnChildren(id, props.children)
    return true
  }

  private add(id: string, kind: RichNodeKind, props: UnknownRecord, parent: string | null, index?: unknown): void {
    this.nodes.set(id, { id, kind, props, children: [] })
    this.place(id, parent, index)
  }

  private place(id: string, parent: string | null, index: unknown): void {
    this.parents.set(id, parent)
    const container = parent === null ? undefined : this.nodes.get(parent)
    const siblings = [...(container?.children ?? this.roots)]
    // Anything but an integer means the end. Negative numbers become 0, and splice puts numbers
    // past the end last.
    const position = Number.isInteger(index) ? Math.max(0, index as number) : siblings.length
    siblings.splice(position, 0, id)
    if (container) this.nodes.set(container.id, { ...container, children: siblings })
    else this.roots = siblings
  }

  /**
   * Leaves the parent link in place; the caller must overwrite it by placing the node again or
   * delete it.
   */
  private takeOut(id: string): void {
    const parent = this.parents.get(id) ?? null
    const container = parent === null ? undefined : this.nodes.get(parent)
    const without = (ids: readonly string[]) => ids.filter((other) => other !== id)
    if (container) this.nodes.set(container.id, { ...container, children: without(container.children) })
    else this.roots = without(this.roots)
  }

  /** Turns a list of children within a container's own properties into nodes. */
  private attachOwnChildren(id: string, children: unknown): void {
    const node = this.nodes.get(id)
    // Other kinds keep a children member as an ordinary property.
    if (!node || !isContainerKind(node.kind) || !Array.isArray(children)) return
    // Dropped from the properties so that the children exist just once, as nodes.
    const { children: _taken, ...props } = node.props
    this.nodes.set(id, { ...node, props })
    this.attachInlineChildren(id, children, this.depth(id) + 1)
  }

  private attachInlineChildren(parent: string, items: unknown[], depth: number): void {
    items.forEach((item, index) => {
      const record = asRecord(item)
      // The limits are tested again for each item, because the items before it and all below them
      // have already added nodes.
      const props =
        record && isRichNodeKind(record.kind) && depth <= MAX_DEPTH && this.nodes.size < MAX_NODES
          ? readProps(
              record.props ?? (typeof record.text === 'string' ? { text: record.text } : undefined),
              record.kind,
            )
          : null
      if (!record || !props) {
        // Skips this item and what lies below it; its siblings are still taken.
        this.progress.issues++
        return
      }
      const { id: wanted } = record
      const isFree = typeof wanted === 'string' && RICH_ID.test(wanted) && !this.nodes.has(wanted)
      // The position counts skipped items too: a text after a broken first item below s becomes
      // s-2.
      const id = isFree ? wanted : this.inlineChildId(parent, index + 1)
      this.add(id, record.kind as RichNodeKind, props, parent)
      this.attachOwnChildren(id, Array.isArray(record.children) ? record.children : props.children)
    })
  }

  /**
   * Tries s-1, then s-1-2, s-1-3 and so on until one is free. The base is shortened so that the
   * result keeps to 80 characters: an 80-character base gives up its last two for -1.
   */
  private inlineChildId(base: string, position: number): string {
    for (let attempt = 1; ; attempt++) {
      const suffix = attempt === 1 ? `-${position}` : `-${position}-${attempt}`
      const id = base.slice(0, MAX_ID_LENGTH - suffix.length) + suffix
      if (!this.nodes.has(id)) return id
    }
  }

  private append(node: RichNode, text: string): boolean {
    if (isTextKind(node.kind)) {
      this.appendText(node, text)
      return true
    }
    if (!isContainerKind(node.kind)) return false
    const implicitId = this.implicitTexts.get(node.id)
    const implicit = implicitId === undefined ? undefined : this.nodes.get(implicitId)
    // Text joins the earlier markdown node just while that is still the last child; after another
    // child it would otherwise appear too early.
    if (implicit?.kind === 'markdown' && node.children.at(-1) === implicit.id) {
      this.appendText(implicit, text)
      return true
    }
    const props = readProps(text)
    if (!props || this.nodes.size >= MAX_NODES || this.depth(node.id) >= MAX_DEPTH) return false
    const id = this.inlineChildId(node.id, 1)
    this.add(id, 'markdown', props, node.id)
    this.implicitTexts.set(node.id, id)
    return true
  }

  private appendText(node: RichNode, text: string): void {
    // A text that is missing or no string is replaced rather than joined.
    const before = typeof node.props.text === 'string' ? node.props.text : ''
    this.nodes.set(node.id, { ...node, props: { ...node.props, text: before + text } })
  }

  private remove(node: RichNode): void {
    this.takeOut(node.id)
    const gone = [node.id]
    // The list grows while it is walked, so the loop reaches all descendants. Children must be
    // read before their node is deleted.
    for (const id of gone) {
      gone.push(...(this.nodes.get(id)?.children ?? []))
      this.nodes.delete(id)
      this.parents.delete(id)
      this.implicitTexts.delete(id)
    }
    // A container may outlive its text node. Its entry has to go, as a later node could take the
    // freed id.
    for (const [container, text] of this.implicitTexts) {
      if (!this.nodes.has(text)) this.implicitTexts.delete(container)
    }
  }

  private move(node: RichNode, { parent, index }: UnknownRecord): boolean {
    // Null stands for the top level, undefined for no valid target. Unlike create, a move must
    // name its parent.
    const target = parent === 'root' ? null : parent === undefined ? undefined : this.nodes.get(textForm(parent))
    if (target === undefined) return false
    // A node placed below itself would close a circle, and the walks up the parent links would
    // never end.
    if (target && (!isContainerKind(target.kind) || this.descendant(target.id, node.id))) return false
    // The whole subtree has to fit: a target at depth 30 and a node of height 3 make 33, which is
    // refused.
    if ((target ? this.depth(target.id) : 0) + this.height(node) > MAX_DEPTH) return false
    this.takeOut(node.id)
    // The index applies to the list without the node: moving a to 1 in a, b, c gives b, a, c.
    this.place(node.id, target?.id ?? null, index)
    return true
  }

  /** Whether a node is the other one or lies below it. */
  private descendant(id: string, ancestor: string): boolean {
    for (let at: string | null = id; at !== null; at = this.parents.get(at) ?? null) if (at === ancestor) return true
    return false
  }

  private depth(id: string): number {
    let depth = 0
    for (let at: string | null = id; at !== null; at = this.parents.get(at) ?? null) depth++
    return depth
  }

  private height(node: RichNode): number {
    // A leaf has height 1; the 0 keeps an empty children list from giving -Infinity.
    return 1 + Math.max(0, ...node.children.map((id) => this.height(this.nodes.get(id) as RichNode)))
  }
}

const UNSAFE_MEMBERS = new Set(['__proto__', 'constructor', 'prototype'])

/**
 * Lets a parent written as the number 7 find the node with id "7".
 */
const textForm = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))

/** The properties of a node; a text is short for its `text`. Null when they cannot be taken. */
function readProps(value: unknown, kind?: unknown): UnknownRecord | null {
  if (value === undefined) return {}
  if (typeof value === 'string' && kind !== undefined && !isTextKind(kind)) return null
  const record = typeof value === 'string' ? { text: value } : asRecord(value)
  // The limit is on the JSON form, so names and quotes count: a lone text has 11 characters around
  // it and may hold 65,525 that need no escaping.
  if (!record || JSON.stringify(record).length > MAX_PROPS_LENGTH) return null
  return Object.fromEntries(Object.entries(record).filter(([name]) => !UNSAFE_MEMBERS.has(name)))
}

/** The document of a block that is as long as it will get. */
export const parseRichAnswer = (source: string): RichDocumentSnapshot => new RichAnswerStream().update(source, true)

import { type ChatMessage, compareChatCursors } from 'tamber-shared/chat-records'
import { parseJson, readList } from '@/lib/read-record'

/** The files of one room. A reader never sees half a file. */
export interface RoomFiles {
  read(name: string): Promise<string | null>
  write(name: string, text: string): Promise<void>
  remove(name: string): Promise<void>
}
/** Where a run of messages lies, and the lowest place that belongs to it. */
export interface LogBlock {
  readonly file: string
  readonly first: string
}
interface Block {
  /** Null until it is first written. */
  file: string | null
  first: string
  /** By place, lowest first; null until somebody needs them. */
  messages: ChatMessage[] | null
  isChanged: boolean
}

const BLOCK_MESSAGES = 100
const MAX_BLOCKS = 500

/** What is stored no longer fits together; the room must be read anew. */
export class DamagedLog extends Error {}

/**
 * The kept messages of one room in runs of about a hundred, each in a file of its own: a new message writes one run,
 * however many there are, and a start reads only those that somebody looks at.
 */
export class MessageLog {
  private readonly files: RoomFiles
  private readonly blocks: Block[]
  /** A new name for each file: what the stored list names stays as it was until another list is stored. */
  private readonly name: () => string
  private readonly places = new Map<string, string>()
  private replaced: string[] = []

  constructor(files: RoomFiles, stored: readonly LogBlock[], name: () => string) {
    this.files = files
    this.name = name
    this.blocks = stored.map(({ file, first }) => ({ file, first, messages: null, isChanged: false }))
  }

  /** Only of messages that were looked at in this run of the app. */
  placeOf(id: string): string | undefined {
    return this.places.get(id)
  }

  async at(place: string): Promise<ChatMessage | undefined> {
    const block = this.blocks[this.indexFor(place)]
    const messages = block ? await this.load(block) : []
    return messages.find(({ seq }) => compareChatCursors(seq, place) === 0)
  }

  /** The messages below a place that fit, newest first, down to `from` and no more than `count`. */
  async below(
    before: string | null,
    from: string,
    count: number,
    fits: (message: ChatMessage) => boolean,
  ): Promise<ChatMessage[]> {
    const found: ChatMessage[] = []
    const start = before === null ? this.blocks.length - 1 : this.indexFor(before)
    for (let at = start; at >= 0 && found.length < count; at--) {
      const block = this.blocks[at] as Block
      const messages = await this.load(block)
      for (let index = messages.length - 1; index >= 0 && found.length < count; index--) {
        const message = messages[index] as ChatMessage
        if (before !== null && compareChatCursors(message.seq, before) >= 0) continue
        if (compareChatCursors(message.seq, from) < 0) return found
        if (fits(message)) found.push(message)
      }
      if (compareChatCursors(block.first, from) <= 0) break
    }
    return found
  }

  /** Takes the message, unless a newer form of it is known; gives the one that counts. */
  async merge(message: ChatMessage): Promise<ChatMessage> {
    const index = this.indexFor(message.seq)
    const block = this.blocks[index] ?? this.open(message.seq)
    const messages = await this.load(block)
    let at = messages.length
    while (at > 0 && compareChatCursors((messages[at - 1] as ChatMessage).seq, message.seq) >= 0) at--
    const known = messages[at]?.id === message.id ? messages[at] : undefined
    if (known && (message.revision ?? 0) < (known.revision ?? 0)) return known
    const merged = known ? { ...known, ...message } : message
    messages.splice(at, known ? 1 : 0, merged)
    this.places.set(merged.id, merged.seq)
    block.isChanged = true
    if (messages.length > BLOCK_MESSAGES) this.split(block, at === messages.length - 1)
    return merged
  }

  /** Writes what changed. The caller then stores the list of runs, and `forgetReplaced` ends it. */
  async save(): Promise<LogBlock[]> {
    while (this.blocks.length > MAX_BLOCKS) this.drop(this.blocks.shift() as Block)
    for (const block of this.blocks) {
      if (!block.isChanged) continue
      const file = this.name()
      await this.files.write(file, JSON.stringify(block.messages))
      if (block.file) this.replaced.push(block.file)
      block.file = file
      block.isChanged = false
    }
    return this.blocks.map(({ file, first }) => ({ file: file as string, first }))
  }
  async forgetReplaced(): Promise<void> {
    const files = this.replaced
    this.replaced = []
    for (const file of files) await this.files.remove(file).catch(() => undefined)
  }

  /** The lowest place that is kept. */
  get first(): string {
    return this.blocks[0]?.first ?? '0'
  }

  private drop({ file, messages }: Block): void {
    if (file) this.replaced.push(file)
    for (const { id } of messages ?? []) this.places.delete(id)
  }

  /** The run to which a place belongs; below the first one there is none. */
  private indexFor(place: string): number {
    let low = 0
    let high = this.blocks.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (compareChatCursors((this.blocks[middle] as Block).first, place) <= 0) low = middle + 1
      else high = middle
    }
    return low - 1
  }

  private open(first: string): Block {
    const [lowest] = this.blocks
    if (lowest && (lowest.messages?.length ?? BLOCK_MESSAGES) < BLOCK_MESSAGES) {
      lowest.first = first
      return lowest
    }
    const block: Block = { file: null, first, messages: [], isChanged: true }
    this.blocks.unshift(block)
    return block
  }

  /** A run that grows at its end stays full; one that grows elsewhere is halved. */
  private split(block: Block, grewAtEnd: boolean): void {
    const messages = block.messages as ChatMessage[]
    const upper = messages.splice(grewAtEnd ? messages.length - 1 : messages.length >> 1)
    const { seq: first } = upper[0] as ChatMessage
    this.blocks.splice(this.blocks.indexOf(block) + 1, 0, { file: null, first, messages: upper, isChanged: true })
  }

  private async load(block: Block): Promise<ChatMessage[]> {
    if (block.messages) return block.messages
    const text = block.file && (await this.files.read(block.file))
    const messages = readList(parseJson(text || ''), readStored)
    if (!messages) throw new DamagedLog()
    // Two callers may have waited for the same run.
    block.messages ??= messages
    for (const { id, seq } of block.messages) this.places.set(id, seq)
    return block.messages
  }
}

const readStored = (value: unknown): ChatMessage | null =>
  typeof value === 'object' && value !== null && 'id' in value && 'seq' in value ? (value as ChatMessage) : null

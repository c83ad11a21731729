import { needsBlank } from '../run/word-blanks'

/** The sentences of a dictation as the service writes them down, each in its own time. */
export class TranscriptItems {
  private order: string[] = []
  private readonly partials = new Map<string, string>()
  private readonly finals = new Map<string, string>()
  /** The first sentences of later connections, which know nothing of what was written before them. */
  private readonly starts = new Set<number>()

  clear(): void {
    this.starts.clear()
    this.order = []
    this.partials.clear()
    this.finals.clear()
  }

  note(id: string): void {
    if (!this.order.includes(id)) this.order.push(id)
  }
  add(id: string, delta: string): void {
    this.write(id, (this.partials.get(id) ?? '') + delta)
  }
  write(id: string, text: string): void {
    this.note(id)
    this.partials.set(id, text)
  }
  finish(id: string, text: string): void {
    this.note(id)
    this.partials.delete(id)
    this.finals.set(id, text)
  }
  /** What was not finished will be said again. */
  dropUnfinished(): void {
    this.order = this.order.filter((id) => this.finals.has(id))
    this.partials.clear()
    this.starts.add(this.order.length)
  }

  text(): string {
    let whole = ''
    for (const [at, id] of this.order.entries()) {
      const text = this.finals.get(id) ?? this.partials.get(id) ?? ''
      whole += this.starts.has(at) && needsBlank(whole, text) ? ` ${text}` : text
    }
    return whole.replace(/\s+/g, ' ').trim()
  }
}

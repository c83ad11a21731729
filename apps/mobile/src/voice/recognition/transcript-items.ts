/** The sentences of a dictation as the service writes them down, each in its own time. */
export class TranscriptItems {
  private order: string[] = []
  private readonly partials = new Map<string, string>()
  private readonly finals = new Map<string, string>()

  clear(): void {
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
  }

  text(): string {
    const texts = this.order.map((id) => this.finals.get(id) ?? this.partials.get(id) ?? '')
    return texts.join('').replace(/\s+/g, ' ').trim()
  }
}

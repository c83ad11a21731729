export type CallMessage =
  { id: number; name: string; args: unknown[] } | { id: number; result?: unknown; error?: string }

/** Calls in both directions over one way for messages. */
export class TwoWayCalls {
  private readonly send: (message: CallMessage) => void
  private readonly answer: (name: string, args: unknown[]) => unknown
  private readonly waiting = new Map<number, { resolve: (result: unknown) => void; reject: (error: Error) => void }>()
  private last = 0

  constructor(send: (message: CallMessage) => void, answer: (name: string, args: unknown[]) => unknown) {
    this.send = send
    this.answer = answer
  }

  call(name: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.last += 1
      this.waiting.set(this.last, { resolve, reject })
      this.send({ id: this.last, name, args })
    })
  }

  async take(message: CallMessage): Promise<void> {
    if (!('name' in message)) {
      const call = this.waiting.get(message.id)
      this.waiting.delete(message.id)
      if (message.error === undefined) call?.resolve(message.result)
      else call?.reject(new Error(message.error))
      return
    }
    const { id, name, args } = message
    try {
      this.send({ id, result: await this.answer(name, args) })
    } catch (error) {
      this.send({ id, error: error instanceof Error ? error.message : String(error) })
    }
  }

  /** Nobody answers any more. */
  end(reason: string): void {
    for (const { reject } of this.waiting.values()) reject(new Error(reason))
    this.waiting.clear()
  }
}

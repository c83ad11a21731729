/*
 * Runs the sending of a message under a key and derives its status from three places: the keys
 * being sent, the keys that failed, and the receipts in the interaction memory. A submission marks
 * its key, waits for the stored receipts, sends, and then leaves either a receipt or a failure.
 * The receipt holds the text itself, so another text under the same key may still be sent.
 */
import { Listeners } from '@/lib/listeners'
import { LruCache } from '@/lib/lru-cache'
import type { RichInteractionMemory } from './rich-interaction-memory'

export type RichSubmissionStatus = 'idle' | 'sending' | 'sent' | 'failed'

const MAX_FAILED_KEYS = 256

/** Sends the messages of buttons and forms: each once, also when pressed twice or after a restart. */
export class RichSubmissionController {
  private readonly memory: RichInteractionMemory
  private readonly listeners = new Listeners()
  private readonly sending = new Set<string>()
  private readonly failed = new LruCache<string, true>({ maxEntries: MAX_FAILED_KEYS })

  constructor(memory: RichInteractionMemory) {
    this.memory = memory
  }

  subscribe(listener: () => void): () => void {
    const removers = [this.listeners.add(listener), this.memory.subscribe(listener)]
    return () => {
      for (const remove of removers) remove()
    }
  }

  status(sendKey: string, text?: string | null): RichSubmissionStatus {
    // A running send comes first, whatever its text. A receipt counts only for exactly this text,
    // while a failure is kept for the key alone.
    if (this.sending.has(sendKey)) return 'sending'
    if (typeof text === 'string' && this.memory.get(sendKey).get('text') === text) return 'sent'
    return this.failed.has(sendKey) ? 'failed' : 'idle'
  }

  async submit(sendKey: string, text: string, send: (text: string) => Promise<boolean>): Promise<void> {
    const status = this.status(sendKey, text)
    if (status === 'sending' || status === 'sent') return
    // Marked before the first await, so a second press in the same moment already sees 'sending'.
    this.sending.add(sendKey)
    this.failed.delete(sendKey)
    this.listeners.emit()
    try {
      await this.memory.load()
      // The first check may have run before the storage was read; a receipt from an earlier run
      // shows up only now.
      if (this.memory.get(sendKey).get('text') === text) return
      if (
        await Promise.resolve(text)
          .then(send)
          .catch(() => false)
      ) {
        this.memory.set(sendKey, [['text', text]])
        // The receipt is written at once where the storage can do that, without the usual delay.
        // The flush after it serves a storage without writeSync, and the key stays 'sending' until
        // it is through.
        this.memory.flushSync()
        await this.memory.flush()
      } else this.failed.set(sendKey, true)
    } finally {
      this.sending.delete(sendKey)
      this.listeners.emit()
    }
  }
}

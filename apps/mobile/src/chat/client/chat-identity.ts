/*
 * Reads the user's actor id and the service's capability flags from one `/me` answer and keeps
 * both in memory. Callers await `identity()` and then read `capabilities()` synchronously, an
 * order that matters because the flags are all false before the first successful read.
 */
import { CHAT_CAPABILITY_FIELDS, type ChatCapabilities } from 'tamber-shared/chat-records'
import { type Clock, systemClock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { chatId } from './chat-checks'
import type { ChatRequest } from './chat-service'

const KNOWN_MS = 60_000

export type ChatIdentity = ReturnType<typeof createChatIdentity>

/** Who the user is to the chat service, and what that service can do. */
export function createChatIdentity(request: ChatRequest, clock: Clock = systemClock) {
  let known: { id: string; at: number } | null = null
  let running: Promise<string> | null = null
  let flags = readCapabilities(null)

  async function read(): Promise<string> {
    const reply = asRecord(await request('/me'))
    const actor = asRecord(reply?.actor)
    // Thrown before anything is stored, so a refused answer leaves the earlier id and flags as
    // they were.
    if (actor?.kind !== 'human') throw new CodedError('INVALID_CHAT_IDENTITY')
    const id = chatId(actor.id)
    flags = readCapabilities(reply?.capabilities)
    known = { id, at: clock.now() }
    return id
  }
  return {
    capabilities: (): ChatCapabilities => flags,
    /** One read at a time, and none for a minute after it. */
    identity(): Promise<string> {
      // A failed read does not set `known`, so the next call after it asks again at once.
      if (known && clock.now() - known.at < KNOWN_MS) return Promise.resolve(known.id)
      running ??= read().finally(() => {
        running = null
      })
      return running
    },
  }
}

function readCapabilities(value: unknown): ChatCapabilities {
  const record = asRecord(value)
  // Only the number 1 switches a flag on; `true`, 2 or a missing field all read as false.
  const entries = Object.entries(CHAT_CAPABILITY_FIELDS).map(([flag, field]) => [flag, record?.[field] === 1])
  return Object.fromEntries(entries)
}

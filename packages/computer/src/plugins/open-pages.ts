/*
 * Keeps the plugin pages that phones have open, in memory, with a queue of events, notices and
 * questions for each. The plugin side adds to the queues, and the phone collects them by polling.
 * A question is a promise that settles once, through answer: with the phone's reply, or with null
 * when time runs out or the page closes.
 */
import type { Clock, Timer } from 'tamber-shared/clock'
import type { OpenRecord } from 'tamber-shared/records'
import { unknownId } from '../refusal.ts'
import type { PageQuestion } from './program.ts'

/**
 * Five minutes, used both for the timer and for the expiry time told to the phone.
 */
const PATIENCE_MS = 300_000

interface Asked {
  question: PageQuestion
  expiresAt: number
  timer: Timer
  settle: (answer: unknown) => void
}
export interface OpenPage {
  pageId: string
  instanceKey: string
  /** Null for the page behind a card, which has nothing to show but can ask. */
  surface: string | null
  /**
   * The number of the last event sent to this page; the first event gets 1.
   */
  sequence: number
  events: OpenRecord[]
  notices: string[]
  questions: Map<string, Asked>
}

/** Pages of plugins that phones have open, and what their programs want of whoever looks. */
export class OpenPages {
  private readonly pages = new Map<string, OpenPage>()
  private readonly clock: Clock

  constructor(clock: Clock) {
    this.clock = clock
  }

  open(instanceKey: string, surface: string | null): OpenPage {
    const page = { pageId: globalThis.crypto.randomUUID(), instanceKey, surface, sequence: 0, events: [], notices: [] }
    // The map of questions is made for each page, so that answers to one page cannot reach
    // another.
    const opened: OpenPage = { ...page, questions: new Map() }
    this.pages.set(opened.pageId, opened)
    return opened
  }
  /**
   * The plugin must match as well as the id, so a page of one plugin cannot be used in the name of
   * another.
   */
  find(pageId: unknown, instanceKey: string): OpenPage {
    const page = this.pages.get(String(pageId))
    if (page?.instanceKey !== instanceKey) throw unknownId('page')
    return page
  }
  /** Null for a page that is not open. */
  ownerOf(pageId: string): string | null {
    return this.pages.get(pageId)?.instanceKey ?? null
  }
  /** What is asked of whoever has the page open. */
  questionOf({ questions }: OpenPage, id: unknown): PageQuestion | undefined {
    return questions.get(String(id))?.question
  }
  close(pageId: unknown): void {
    const page = this.pages.get(String(pageId))
    this.pages.delete(String(pageId))
    // The ids are copied first because answer removes entries from the same map. Settling them
    // with null frees programs that would otherwise wait for their timers. An unknown page has no
    // questions and nothing happens.
    for (const id of [...(page?.questions.keys() ?? [])]) if (page) this.answer(page, id, null)
  }
  closeAll(): void {
    for (const pageId of [...this.pages.keys()]) this.close(pageId)
  }

  /** Events come again until the page has said that it took them. */
  poll({ events, notices, questions }: OpenPage, after: number): OpenRecord {
    // A question whose time is up is left out even if its timer has not fired yet.
    const asked = [...questions].filter(([, { expiresAt }]) => expiresAt > this.clock.now())
    const of = (kind: PageQuestion['kind']) => asked.filter(([, { question }]) => question.kind === kind)
    // Events are only filtered: with after at 2, those from 3 on are returned and none is removed.
    // Notices are taken out by splice and so are delivered once. In an intent the id is spread
    // last, so it wins over an id inside the intent.
    return {
      events: events.filter(({ sequence }) => Number(sequence) > after),
      confirms: of('confirm').map(([id, { question, expiresAt }]) => ({ ...question, id, expiresAt })),
      directories: of('directory').map(([id, { question, expiresAt }]) => ({ ...question, id, expiresAt })),
      modelPickers: of('model-picker').map(([requestId]) => ({ requestId })),
      intents: of('intent').map(([id, { question }]) => ({ ...(question.kind === 'intent' && question.intent), id })),
      notifications: notices.splice(0).map((text) => ({ text })),
    }
  }

  /**
   * Each open page counts for itself, so the same event may have different numbers on two pages.
   */
  send(instanceKey: string, channel: string, data: unknown): void {
    for (const page of this.ofPlugin(instanceKey)) {
      page.sequence += 1
      page.events.push({ sequence: page.sequence, channel, data })
    }
  }
  notify(instanceKey: string, text: string): void {
    for (const { notices } of this.ofPlugin(instanceKey)) notices.push(text)
  }

  ask(pageId: string, question: PageQuestion): Promise<unknown> {
    const page = this.pages.get(pageId)
    // Nobody is there to ask, so the caller gets the same null as for a question left unanswered.
    if (!page) return Promise.resolve(null)
    return new Promise((settle) => {
      const id = globalThis.crypto.randomUUID()
      const timer = this.clock.setTimeout(() => this.answer(page, id, null), PATIENCE_MS)
      page.questions.set(id, { question, expiresAt: this.clock.now() + PATIENCE_MS, timer, settle })
    })
  }
  answer({ questions }: OpenPage, id: unknown, answer: unknown): void {
    const asked = questions.get(String(id))
    // Removed before it settles, so a late or repeated answer finds nothing and has no effect.
    questions.delete(String(id))
    this.clock.clearTimeout(asked?.timer ?? null)
    asked?.settle(answer)
  }

  private ofPlugin(instanceKey: string): OpenPage[] {
    return [...this.pages.values()].filter((page) => page.instanceKey === instanceKey)
  }
}

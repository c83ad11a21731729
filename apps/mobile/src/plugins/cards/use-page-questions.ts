import { useEffect, useRef, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { every } from '@/lib/clock'
import { asRecord, readFitting, readName, readText } from '@/lib/read-record'
import { appState } from '@/platform/device/app-state'
import { invokePlugin } from '../plugin-calls'
import { type CardIntent, readCardIntent } from './card-intents'

/** Something that the plugin wants to have confirmed before it goes on. */
export interface PageQuestion {
  id: string
  title: string
  body: string
  confirmText: string
  cancelText: string
  danger: boolean
}
const POLL_MS = 1_000
/** A plugin that has asked nothing by then goes on without. */
const PATIENCE_MS = 30_000

/** What the plugin asks back after a press on its card; looked for while an answer may still come. */
export function usePageQuestions(deviceId: string, pluginId: string, isShown: boolean) {
  const { invoke } = useDeviceLinkOperations()
  const [page, setPage] = useState<{ id: string; until: number } | null>(null)
  const [question, setQuestion] = useState<PageQuestion | null>(null)
  const [intent, setIntent] = useState<CardIntent | null>(null)
  const [isAnswering, setAnswering] = useState(false)
  const isAsking = useRef(false)
  /** What the user has answered or left; the computer may not know yet, and news on their way may still ask for it. */
  const closed = useRef(new Set<string>())
  const call = (actionId: string, input: object) => invokePlugin(invoke, deviceId, pluginId, actionId, input)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the page says whose it is
  useEffect(() => {
    if (!page || !isShown) return
    return every(POLL_MS, async () => {
      if (isAsking.current || appState.get() !== 'active' || (!question && !intent && Date.now() > page.until)) return
      isAsking.current = true
      try {
        const news = asRecord(await call('poll', { pageId: page.id, after: 0 }))
        const isOpen = ({ id }: { id: string }) => !closed.current.has(id)
        const first = readFitting(news?.confirms, readQuestion).find(isOpen)
        setQuestion((shown) => (shown?.id === first?.id ? shown : (first ?? null)))
        const wanted = readFitting(news?.intents, readCardIntent).find(isOpen)
        setIntent((shown) => (shown?.id === wanted?.id ? shown : (wanted ?? null)))
      } catch {
        // Asked again in a moment.
      } finally {
        isAsking.current = false
      }
    })
  }, [page, isShown, question, intent])

  return {
    question,
    isAnswering,
    intent,
    readForIntent: (actionId: string, input: object) => call(actionId, { ...input, pageId: page?.id }),
    closeIntent(): void {
      if (!intent) return
      closed.current.add(intent.id)
      setIntent(null)
      call('intent:ack', { pageId: page?.id, intentId: intent.id }).catch(() => undefined)
    },
    /** From now on questions may come on this page. */
    follow: (id: string) => setPage({ id, until: Date.now() + PATIENCE_MS }),
    /** False when the plugin didn't hear it. */
    async answer(confirmed: boolean): Promise<boolean> {
      if (!question || !page || isAnswering) return true
      setAnswering(true)
      try {
        await call('answer', { pageId: page.id, confirmId: question.id, confirmed })
        closed.current.add(question.id)
        return true
      } catch {
        return false
      } finally {
        setQuestion(null)
        setAnswering(false)
      }
    },
  }
}

function readQuestion(value: unknown): PageQuestion | null {
  const record = asRecord(value)
  const id = readName(record?.id)
  if (!record || !id) return null
  const text = (name: string) => readText(record[name], 2_048) ?? ''
  return {
    ...{ id, title: text('title'), body: text('body'), danger: record.danger === true },
    ...{ confirmText: text('confirmText'), cancelText: text('cancelText') },
  }
}

import { useEffect, useMemo, useRef, useState } from 'react'
import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import { createSlots } from '@/lib/slots'

export type ResolveServerMedia = (attachmentId: string, signal?: AbortSignal) => Promise<BotGroupAttachment>

/** However many messages are on screen, the chat service is asked for three files at a time. */
const inSlot = createSlots(3)

/** The attachments of one message with the addresses of their pictures, fetched while the message can be seen. */
export function useServerMedia(
  attachments: readonly BotGroupAttachment[],
  isVisible: boolean,
  resolve: ResolveServerMedia | undefined,
) {
  const [resolved, setResolved] = useState<ReadonlyMap<string, BotGroupAttachment>>(new Map())
  const latest = useRef(resolved)
  latest.current = resolved
  /** Addresses run out: a picture that can't be drawn is asked for once more. */
  const retried = useRef(new Set<string>())
  const [wanted, setWanted] = useState(0)
  const ids = attachments.filter(({ state }) => !state).map(({ id }) => id)
  const idsText = JSON.stringify(ids)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a picture that is wanted again begins another round
  useEffect(() => {
    if (!isVisible || !resolve) return
    const round = new AbortController()
    const { signal } = round
    for (const id of JSON.parse(idsText) as string[]) {
      void inSlot(async () => {
        if (signal.aborted || latest.current.has(id)) return
        const found = await resolve(id, signal)
        // Only pictures are drawn from their address; others are asked for again when they are opened.
        const shown = found.category === 'image' ? found : { ...found, url: null }
        if (!signal.aborted) setResolved((known) => new Map(known).set(id, shown))
      }).catch(() => undefined)
    }
    return () => round.abort()
  }, [idsText, isVisible, resolve, wanted])
  const shown = useMemo(
    () =>
      attachments.map((attachment) =>
        attachment.state ? attachment : (resolved.get(attachment.id) ?? { ...attachment, url: null }),
      ),
    [attachments, resolved],
  )
  const noteBroken = (url: string) => {
    const broken = shown.find((attachment) => attachment.url === url)
    if (!broken || retried.current.has(broken.id)) return
    retried.current.add(broken.id)
    setResolved((known) => new Map([...known].filter(([id]) => id !== broken.id)))
    setWanted((round) => round + 1)
  }
  return { shown, noteBroken }
}

import { useCallback, useEffect, useRef, useState } from 'react'
import { clipboard } from '@/platform/device/clipboard'

export type CopyState = 'idle' | 'copying' | 'copied' | 'failed'
const SHOWN_MS = 1500

/** Copies a text and says for a moment how that went. A new text starts afresh. */
export function useCopyText(text: string): [CopyState, () => void] {
  const [state, setState] = useState<CopyState>('idle')
  const request = useRef(0)
  const latest = useRef({ text, state })
  latest.current = { text, state }
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer for an earlier text means nothing
  useEffect(() => {
    if (latest.current.state !== 'idle') setState('idle')
    return () => {
      request.current++
    }
  }, [text])
  useEffect(() => {
    if (state !== 'copied' && state !== 'failed') return
    const timer = setTimeout(() => setState('idle'), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [state])
  const copy = useCallback(() => {
    if (latest.current.state === 'copying') return
    const mine = ++request.current
    const finish = (result: CopyState) => {
      if (request.current === mine) setState(result)
    }
    setState('copying')
    clipboard.setText(latest.current.text).then(
      () => finish('copied'),
      () => finish('failed'),
    )
  }, [])
  return [state, copy]
}

import { type ComponentRef, createContext, useMemo, useRef } from 'react'
import type { ScrollView } from 'react-native'

interface AnswerFocus {
  onFocus?: () => void
  onBlur?: () => void
}
/** For the field in which an answer is written. */
export const PendingAnswerFocusContext = createContext<AnswerFocus>({})

/**
 * Keeps the field of an answer, and the button below it, in view while somebody writes: the keyboard takes half of the
 * panel, and the field grows.
 */
export function usePendingQuestionScroll(requestId: string | null) {
  const scrollRef = useRef<ComponentRef<typeof ScrollView>>(null)
  const writingFor = useRef<string | null>(null)
  return useMemo(() => {
    const reveal = () => {
      if (requestId && writingFor.current === requestId) scrollRef.current?.scrollToEnd({ animated: false })
    }
    const focus: AnswerFocus = {
      onFocus() {
        writingFor.current = requestId
        reveal()
      },
      onBlur() {
        writingFor.current = null
      },
    }
    return { focus, view: { ref: scrollRef, onLayout: reveal, onContentSizeChange: reveal } }
  }, [requestId])
}

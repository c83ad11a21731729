import { createContext } from 'react'
import type { RichContentRuntime } from './rich-content-runtime'

export const RichContentContext = createContext<RichContentRuntime | null>(null)
/** What a long press on anything inside a message does. */
export const MessageContentLongPressContext = createContext<(() => void) | null>(null)

import type { ComponentRef } from 'react'
import type { View } from 'react-native'

/** A browser's screen reader follows the keyboard's focus. */
export const moveScreenReaderTo = (view: ComponentRef<typeof View> | null): void => view?.focus()

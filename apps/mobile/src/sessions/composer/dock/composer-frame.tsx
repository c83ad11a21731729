import { View, type ViewProps } from 'react-native'
import { AboveKeyboard } from '@/ui/keyboard/above-keyboard'

// The same screens run where the system draws the composer's frame. Here all of these are plain containers.

export const nativeComposerFrameAvailable = false

interface ComposerFrameProps extends ViewProps {
  expanded?: boolean
  unframed?: boolean
  entryTransitionId?: string
  onEntryTransitionComplete?: () => void
  /** Changes when the frame is to open with a movement. */
  expandToken?: string
}

export function ComposerFrame(props: ComposerFrameProps) {
  const { expanded, unframed, entryTransitionId, onEntryTransitionComplete, expandToken, ...view } = props
  return <View {...view} />
}

/** Around the text field. */
export const TextInputWrapper = View

/** Ends above the keyboard. */
export const ComposerKeyboardAvoidingView = AboveKeyboard

export const DockKeyboardViewportSpacer = (_props: { active: boolean }) => null

import type { ComponentProps } from 'react'
import { KeyboardAvoidingView, View, type ViewProps } from 'react-native'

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

interface AvoidingProps extends ComponentProps<typeof KeyboardAvoidingView> {
  /** Of the keyboard, for systems that don't tell their containers. */
  keyboard?: { height: number; visible: boolean }
  bottomInset?: number
}

/** Ends above the keyboard. */
export function ComposerKeyboardAvoidingView({ keyboard, bottomInset, ...container }: AvoidingProps) {
  return <KeyboardAvoidingView {...container} />
}

export const DockKeyboardViewportSpacer = (_props: { active: boolean }) => null

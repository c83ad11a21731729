import type { ModalProps as PlatformModalProps } from 'react-native'

export interface ModalProps
  extends Pick<
    PlatformModalProps,
    | 'children'
    | 'navigationBarTranslucent'
    | 'statusBarTranslucent'
    | 'supportedOrientations'
    | 'transparent'
    | 'visible'
  > {
  animationType?: 'none' | 'fade'
  /** Said when the layer opens; without it, the first heading in it is. */
  accessibilityLabel?: string
  /** The system's back button, or Escape. */
  onRequestClose(): void
  onShow?(): void
}

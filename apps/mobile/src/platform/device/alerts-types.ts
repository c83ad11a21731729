export interface AlertButton {
  label: string
  style?: 'default' | 'cancel' | 'destructive'
  onPress?: () => void
}
export interface AlertRequest {
  title: string
  message?: string
  /** One "OK" when none is given. */
  buttons?: AlertButton[]
  /** Called when the user leaves the alert without a button. */
  onDismiss?: () => void
}

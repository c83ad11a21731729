/*
 * Hands the request to React Native's Alert, which can be dismissed if onDismiss is given or
 * buttons are missing.
 */
import { Alert } from 'react-native'
import type { AlertRequest } from './alerts-types'

/** The system's own dialog. */
export function showAlert({ title, message, buttons, onDismiss }: AlertRequest): void {
  Alert.alert(
    title,
    message,
    buttons?.map(({ label, style, onPress }) => ({ text: label, style, onPress })),
    { cancelable: onDismiss !== undefined || !buttons, onDismiss },
  )
}

import {
  ImpactFeedbackStyle,
  impactAsync,
  NotificationFeedbackType,
  notificationAsync,
  selectionAsync,
} from 'expo-haptics'
import type { Haptics } from './haptics-types'

const IMPACT = {
  light: ImpactFeedbackStyle.Light,
  medium: ImpactFeedbackStyle.Medium,
  heavy: ImpactFeedbackStyle.Heavy,
}
const NOTICE = {
  success: NotificationFeedbackType.Success,
  warning: NotificationFeedbackType.Warning,
  error: NotificationFeedbackType.Error,
}
const ignore = () => undefined

export const haptics: Haptics = {
  selection: () => void selectionAsync().catch(ignore),
  impact: (style = 'light') => void impactAsync(IMPACT[style]).catch(ignore),
  notify: (kind) => void notificationAsync(NOTICE[kind]).catch(ignore),
}

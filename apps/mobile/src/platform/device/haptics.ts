/*
 * Starts short vibrations without waiting for them, and swallows a rejection, so that a vibration
 * that fails leaves no unhandled one behind.
 */
import { ImpactFeedbackStyle, impactAsync, selectionAsync } from 'expo-haptics'
import type { Haptics } from './haptics-types'

const ignore = () => undefined

export const haptics: Haptics = {
  selection: () => void selectionAsync().catch(ignore),
  impact: () => void impactAsync(ImpactFeedbackStyle.Light).catch(ignore),
}

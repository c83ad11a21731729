/*
 * Passes clipboard calls on to expo-clipboard; setText drops the result of setStringAsync.
 */
import { getStringAsync, hasStringAsync, setStringAsync } from 'expo-clipboard'

export const clipboard = {
  hasText: hasStringAsync,
  getText: (): Promise<string> => getStringAsync(),
  async setText(text: string): Promise<void> {
    await setStringAsync(text)
  },
}

import { getStringAsync, setStringAsync } from 'expo-clipboard'

export const clipboard = {
  getText: (): Promise<string> => getStringAsync(),
  async setText(text: string): Promise<void> {
    await setStringAsync(text)
  },
}

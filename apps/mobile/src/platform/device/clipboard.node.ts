let held = ''

export const clipboard = {
  getText: async (): Promise<string> => held,
  async setText(text: string): Promise<void> {
    held = text
  },
}

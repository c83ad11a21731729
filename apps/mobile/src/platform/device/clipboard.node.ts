/**
 * Keeps the clipboard's text in one variable that all importers share.
 */
let held = ''

export const clipboard = {
  hasText: async (): Promise<boolean> => held !== '',
  getText: async (): Promise<string> => held,
  async setText(text: string): Promise<void> {
    held = text
  },
}

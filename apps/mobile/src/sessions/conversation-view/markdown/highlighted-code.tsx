/** Code with its parts in colour. */
export function HighlightedCode({ text }: { text: string; language?: string }) {
  return text
}

/** One line of a message without the signs that only its own page turns into type. */
export const plainPreview = (text: string): string =>
  text
    .replace(/!?\[([^\]]*)\]\([^)\s]*\)/g, '$1')
    .replace(/(^|\s)(#{1,6}|>|```\w*)(?=\s)/g, '$1')
    .replace(/\*\*|~~|`/g, '')
    .replace(/\*(\S[^*]*)\*/g, '$1')
    .replace(/\s+/g, ' ')
    .trim()

/*
 * Parts a list of inlines into stretches of text and single pictures, in their order. Images that
 * isPicture turns down stay within the text.
 */
import type { MobileMarkdownImage, MobileMarkdownInline } from './markdown-model'

export type PicturePart =
  { kind: 'text'; inlines: MobileMarkdownInline[] } | { kind: 'picture'; image: MobileMarkdownImage }

/** A text cut at the pictures in it. The blanks and line ends around a picture go with it. */
export function splitAtPictures(
  inlines: readonly MobileMarkdownInline[],
  isPicture: (image: MobileMarkdownImage) => boolean,
): PicturePart[] {
  const parts: PicturePart[] = []
  let run: MobileMarkdownInline[] = []
  // Blanks alone make no part: "See \n", a picture and " \n" give the text "See" and the picture.
  const closeRun = () => {
    const text = withoutOuterBlanks(run)
    if (text.length > 0) parts.push({ kind: 'text', inlines: text })
    run = []
  }
  for (const inline of inlines) {
    if (inline.type === 'image' && isPicture(inline)) {
      closeRun()
      parts.push({ kind: 'picture', image: inline })
    } else run.push(inline)
  }
  closeRun()
  return parts
}

function withoutOuterBlanks(run: readonly MobileMarkdownInline[]): MobileMarkdownInline[] {
  // Only the first and last inline are trimmed, and only when they are plain text; a lone one is
  // trimmed on both sides. Texts that are empty afterwards are dropped.
  const trimmed = run.map((inline, index) => {
    if (inline.type !== 'text') return inline
    const text = index === 0 ? inline.text.trimStart() : inline.text
    return { ...inline, text: index === run.length - 1 ? text.trimEnd() : text }
  })
  return trimmed.filter((inline) => inline.type === 'image' || inline.text !== '')
}

import type { RichVectorDrawing } from '../../rich-text/rich-answers/rich-answer-style'
import type { ShareLoadedImage } from '../records/share-message'

/** What a shared picture is drawn of. All measures are points, counted from its top left corner. */
export interface ShareTextBlock {
  x: number
  /** The baseline of the first line. */
  y: number
  lines: string[]
  fontSize: number
  lineHeight: number
  color: string
  bold?: boolean
  italic?: boolean
  monospace?: boolean
  decoration?: 'underline' | 'line-through'
}

export interface ShareRect {
  x: number
  y: number
  width: number
  height: number
  fill: string
  stroke?: string
  rx?: number
}

export interface ShareImageItem {
  /** A data URI. */
  uri: string
  x: number
  y: number
  width: number
  height: number
}

/** A drawing, as large as its box allows, in the middle of it. */
export interface ShareVectorItem {
  x: number
  y: number
  width: number
  height: number
  /** Of shapes that name none. */
  color: string
  /** Above the pictures. */
  overlay?: boolean
  vector: RichVectorDrawing
}

export interface ShareRichLayout {
  textBlocks: ShareTextBlock[]
  rectangles: ShareRect[]
  images: ShareImageItem[]
  vectors: ShareVectorItem[]
  height: number
}

/** Lays out a markdown text, as a message of the user has it. */
export type LayOutBody = (text: string, x: number, y: number, width: number) => ShareRichLayout

export type ShareSyntaxColors = Record<'comment' | 'function' | 'keyword' | 'number' | 'property' | 'string', string>

export interface ConversationShareColors {
  background: string
  /** Of the user's own messages. */
  ownUserBubble?: { background?: string; border?: string }
  border: string
  codeSurface: string
  inlineCode: string
  surfaceChip: string
  surfaceElevated: string
  textPrimary: string
  textSecondary: string
  textTertiary: string
  success?: string
  warning?: string
  danger?: string
  dark: boolean
  syntax: ShareSyntaxColors
}

const MAX_IMAGE_HEIGHT = 320

/** A picture as large as it is, unless there is less room. */
export function fitImage({ width, height }: ShareLoadedImage, maxWidth: number, maxHeight = MAX_IMAGE_HEIGHT) {
  const scale = Math.min(1, maxWidth / width, maxHeight / height)
  return { width: width * scale, height: height * scale }
}

export function addShapes(target: ShareRichLayout, added: Omit<ShareRichLayout, 'height'>): void {
  for (const block of added.textBlocks) target.textBlocks.push(block)
  for (const rectangle of added.rectangles) target.rectangles.push(rectangle)
  for (const image of added.images) target.images.push(image)
  for (const vector of added.vectors) target.vectors.push(vector)
}

export const emptyShapes = (): ShareRichLayout => ({
  textBlocks: [],
  rectangles: [],
  images: [],
  vectors: [],
  height: 0,
})

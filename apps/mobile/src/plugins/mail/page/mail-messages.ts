import type { ReadingPalette } from './reading-colors'

/** Marks a piece of the mail's text; its value is the piece's id. */
export const MAIL_RUN = 'data-zephyn-mail-run'
/** Marks a picture that came with the mail; its value is the name by which the text knows it. */
export const MAIL_CID = 'data-zephyn-mail-cid'

export type ToMailPage =
  | { type: 'editable'; on: boolean }
  /** What was typed last is wanted now; the answer carries the id. */
  | { type: 'flush'; id: number }
  | { type: 'pictures'; pictures: Readonly<Record<string, string>> }
  | { type: 'theme'; dark: boolean; palette: ReadingPalette }

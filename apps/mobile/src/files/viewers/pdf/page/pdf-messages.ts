/** What the document's page tells the app, as JSON. */
export type PdfNews =
  | { type: 'opened'; pages: number }
  | { type: 'page'; page: number }
  /** It can't be read without one; `isWrong` after a try. */
  | { type: 'password'; isWrong: boolean }
  /** `found` passages in all pages; `at` is the one in sight, from 1. */
  | { type: 'search'; query: string; found: number; at: number; isDone: boolean }
  | { type: 'failed'; isNoDocument: boolean }

export type PdfWish =
  | { type: 'password'; password: string }
  | { type: 'search'; query: string }
  | { type: 'step'; by: 1 | -1 }
  | { type: 'zoom'; by: number }

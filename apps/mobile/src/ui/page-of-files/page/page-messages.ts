/** What the page and the app say to each other, as JSON. */
export type PageRequest =
  | { type: 'read'; id: number; path: string }
  /** The last piece has arrived; the next one may come. */
  | { type: 'more'; id: number }
  /** Somebody has tapped a link that leads elsewhere. */
  | { type: 'link'; url: string }
  | { type: 'shown' }
  | { type: 'failed' }
  /** A text for the owner of the page. */
  | { type: 'message'; text: string }

export type PageAnswer =
  | { type: 'piece'; id: number; base64: string; isLast: boolean; mimeType: string }
  | { type: 'missing'; id: number }
  | { type: 'message'; text: string }

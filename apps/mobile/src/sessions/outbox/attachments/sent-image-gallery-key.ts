/** Names a sent picture in the viewer, from its pending row to the message that replaces it. */
export const sentImageGalleryKey = (clientId: string, attachmentId: string): string =>
  `${clientId}-attachment:${attachmentId}`

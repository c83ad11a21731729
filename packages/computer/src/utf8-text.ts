/** Whole, with the mark that some files begin with: what is written back is what was read. */
export const utf8Text = (bytes: Uint8Array): string => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)

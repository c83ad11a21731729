/*
 * Finds the MIME type for a file name, asking the image lookup first, then the table here, and
 * falling back to plain bytes.
 */
import { imageMimeFromUrl } from '@/labels/remote-file-names'

const MIME_TYPES: Record<string, string> = {
  pdf: 'application/pdf',
  zip: 'application/zip',
  json: 'application/json',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  m4v: 'video/x-m4v',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
  aac: 'audio/aac',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  txt: 'text/plain',
  md: 'text/markdown',
  csv: 'text/csv',
  html: 'text/html',
}

/** The type under which other apps are offered a file. */
export function shareMimeForFileName(name: string): string {
  // "Report.PDF" gives "pdf", which is why the keys above are lower case; a name without an ending
  // gives "" and finds no entry.
  const ending = /\.([A-Za-z0-9]+)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  return imageMimeFromUrl(name) ?? MIME_TYPES[ending] ?? 'application/octet-stream'
}

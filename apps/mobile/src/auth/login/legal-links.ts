/*
 * Builds the addresses of the legal pages when the module loads, and cuts a statement into plain
 * and linked pieces.
 */
import { AUTH_REGION } from '../build-config'
import { EDITION_MANIFEST } from '../endpoints/builtin-manifests'

/**
 * Expo fills in such variables only where their names are written out in full. An unset or empty
 * one falls back to the manifest's site.
 */
const site =
  (AUTH_REGION === 'global' ? process.env.EXPO_PUBLIC_LEGAL_SITE_GLOBAL : process.env.EXPO_PUBLIC_LEGAL_SITE_CN) ||
  EDITION_MANIFEST.websiteUrl

export const LEGAL_LINKS = { termsOfService: `${site}/terms`, privacyPolicy: `${site}/privacy` }

export interface LegalSegment {
  kind: 'text' | 'terms' | 'privacy'
  text: string
}

/** Splits a statement such as "I accept the <terms>Terms</terms>." at its links. */
export function parseLegalSegments(statement: string): LegalSegment[] {
  const segments: LegalSegment[] = []
  let end = 0
  for (const match of statement.matchAll(/<(terms|privacy)>(.*?)<\/\1>/g)) {
    if (match.index > end) segments.push({ kind: 'text', text: statement.slice(end, match.index) })
    segments.push({ kind: match[1] as LegalSegment['kind'], text: match[2] ?? '' })
    end = match.index + match[0].length
  }
  if (end < statement.length) segments.push({ kind: 'text', text: statement.slice(end) })
  return segments
}

/*
 * Recognises YouTube video addresses and builds the embed, watch and poster addresses anew from
 * the id and start time alone, so nothing else of the given address is carried over. Anything that
 * does not fit gives null.
 */
import { parseUrl } from '@/lib/parse-url'

const SITE = 'youtube.com'
const SHORT_LINKS = 'youtu.be'
const PRIVATE_EMBEDS = 'www.youtube-nocookie.com'
const THUMBNAILS = 'i.ytimg.com'

export interface YoutubeVideoReference {
  id: string
  embed: string
  watch: string
  poster: string
}

const ID = /^[A-Za-z0-9_-]{11}$/
const SHORT_PATH = /^\/([^/]+)\/?$/
const VIDEO_PATH = /^\/(?:embed|shorts|live)\/([^/]+)\/?$/
/**
 * Each part may be missing and the "s" too, so "90" is 90 seconds and an empty text matches as
 * well.
 */
const START = /^(?:([0-9]+)h)?(?:([0-9]+)m)?(?:([0-9]+)s?)?$/

/** The video that an address of the site names, from its start time on. */
export function youtubeVideo(address: string): YoutubeVideoReference | null {
  const url = parseUrl(address)
  // A port that is the default of the protocol is empty in a parsed URL, so only other ports are
  // turned down.
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || url.port) return null
  const id = videoId(url)
  if (!id || !ID.test(id)) return null
  // "start" goes before "t" when an address has both.
  const start = startSeconds(url.searchParams.get('start') ?? url.searchParams.get('t') ?? '')
  return {
    id,
    embed: `https://www.${SITE}/embed/${id}?playsinline=1&autoplay=0${start > 0 ? `&start=${start}` : ''}`,
    watch: `https://www.${SITE}/watch?v=${id}${start > 0 ? `&t=${start}` : ''}`,
    poster: `https://${THUMBNAILS}/vi/${id}/hqdefault.jpg`,
  }
}

function videoId({ hostname, pathname, searchParams }: URL): string | null | undefined {
  const host = hostname.toLowerCase()
  if (host === SHORT_LINKS) return SHORT_PATH.exec(pathname)?.[1]
  if (![SITE, `www.${SITE}`, `m.${SITE}`, PRIVATE_EMBEDS].includes(host)) return null
  return pathname === '/watch' ? searchParams.get('v') : VIDEO_PATH.exec(pathname)?.[1]
}

function startSeconds(text: string): number {
  // "1h2m3s" gives 3600 + 120 + 3, so 3723. A text that does not match leaves all three at 0.
  const [, hours = '0', minutes = '0', seconds = '0'] = START.exec(text) ?? []
  const start = Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)
  // Too many digits give a number that is no longer exact, and the video then starts at 0.
  return Number.isSafeInteger(start) ? start : 0
}

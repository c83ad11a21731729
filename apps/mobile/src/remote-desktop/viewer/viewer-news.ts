import { isDesktopInput } from 'tamber-shared/remote-desktop/input'
import { asRecord, parseJson } from '@/lib/read-record'
import type { ViewerNews } from './viewer-messages'

const KNOWN = [
  ...['ready', 'viewport', 'picture', 'liveVideo', 'networkStats', 'pip', 'rtcDiagnostics'],
  ...['iceConfig', 'offer', 'ice'],
]

/** What the page says, when it is something that the page can say. */
export function readViewerNews(text: string): ViewerNews | null {
  const news = asRecord(parseJson(text))
  const isInput = news?.type === 'input' && Array.isArray(news.events) && news.events.every(isDesktopInput)
  return isInput || KNOWN.includes(String(news?.type)) ? (news as unknown as ViewerNews) : null
}

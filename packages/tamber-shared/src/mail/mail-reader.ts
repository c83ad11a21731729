import { isRecord } from '../is-record.ts'
import { matches, readList } from '../read-record.ts'

/** Which addresses a plugin can read as mails, and with which of its tools. */
export interface MailReader {
  tool: string
  hosts: string[]
  /** Opening a mail marks it as read at its provider. */
  markRead?: true
}
const TOOL = /^[a-zA-Z][a-zA-Z0-9_-]{0,127}$/
const HOST = /^[a-z0-9]+(?:[.-][a-z0-9]+)*\.[a-z]{2,}$/
const MAX_URL = 2_048

export function parseMailReader(value: unknown): MailReader | null {
  if (!isRecord(value) || !matches(TOOL, value.tool)) return null
  const isHost = (host: unknown) => (matches(HOST, host) && host.length <= 253 ? host : null)
  const hosts = readList(value.hosts, isHost, 16)
  if (!hosts?.length || (value.markRead !== undefined && value.markRead !== true)) return null
  return { tool: value.tool, hosts: [...new Set(hosts)], ...(value.markRead && { markRead: true }) }
}

/** An address that names nothing but a page of a web site. */
export function plainHttpsUrl(text: string): URL | null {
  const url = text.length <= MAX_URL && URL.canParse(text) ? new URL(text) : null
  return url?.protocol === 'https:' && !url.username && !url.password && !url.port ? url : null
}

export const mailReaderMatches = ({ hosts }: MailReader, url: string): boolean =>
  hosts.includes(plainHttpsUrl(url)?.hostname ?? '')

/*
 * Works out the `host:port` of a STUN server from what a service advertises.
 */
import { isRecord } from '../is-record.ts'

const HOST_LABEL = /^[A-Za-z0-9](?:[A-Za-z0-9-]{0,61}[A-Za-z0-9])?$/
const isAddressPart = (label: string) => /^(?:0|[1-9]\d{0,2})$/.test(label) && Number(label) <= 255

/** Where a service tells devices how they are seen from outside. */
export interface SkeinStunAdvert {
  udpPort: number
  stunHost?: string
}

export function isSkeinStunHost(host: unknown): host is string {
  if (typeof host !== 'string' || host.length < 1 || host.length > 253) return false
  const labels = host.split('.')
  if (!labels.every((label) => HOST_LABEL.test(label))) return false
  // A name of digits alone must be a full IPv4 address, with four parts from 0 to 255: '1.2.3' is
  // refused, while 'a1.2' passes for its letter.
  return labels.some((label) => /\D/.test(label)) || (labels.length === 4 && labels.every(isAddressPart))
}

export function skeinStunServer(baseUrl: string, advert: unknown): string | null {
  if (!isRecord(advert)) return null
  const { udpPort, stunHost } = advert
  if (!Number.isInteger(udpPort) || (udpPort as number) < 1 || (udpPort as number) > 65_535) return null
  // A missing or malformed stunHost isn't an error: the host of baseUrl takes its place.
  if (isSkeinStunHost(stunHost)) return `${stunHost}:${udpPort}`
  try {
    return `${new URL(baseUrl).hostname}:${udpPort}`
  } catch {
    return null
  }
}

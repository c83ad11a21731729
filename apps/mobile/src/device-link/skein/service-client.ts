import { skeinChecks } from 'tamber-shared/skein/delegations'
import { toBase64Url } from 'tamber-shared/skein/encodings'
import type { UplinkWebSocket } from 'tamber-shared/skein/uplink'
import { sha256 } from '@/platform/device/crypto'
import { platformSha256 } from '@/platform/device/digest'
import { httpRequest } from '@/platform/network/http'
import { openSocket } from '@/platform/network/sockets'

/** What every client of a network's service takes from this phone, whosever network it is. */
export const serviceClientPlatform = {
  ...skeinChecks,
  sha256: async (bytes: Uint8Array<ArrayBuffer>) => toBase64Url((await platformSha256?.(bytes)) ?? sha256(bytes)),
  fetch: httpRequest,
  createWebSocket: (url: string, headers: Record<string, string>) =>
    openSocket(url, { headers }) as unknown as UplinkWebSocket,
}

/*
 * Uploads an avatar in two steps: it asks for an upload address, then puts the file there and
 * returns the public address that came with the first reply. Ownership is checked before the first
 * request and after each one, so a result that arrives for a former owner is never returned.
 */
import { CodedError } from '@/lib/coded-error'
import { asRecord, readInteger, readText } from '@/lib/read-record'
import { isChatHttpsUrl } from '../client/chat-checks'

export const GROUP_AVATAR_MAX_BYTES = 5_242_880
export const GROUP_AVATAR_EDGE_PX = 512

export interface AvatarSource {
  uri: string
  mimeType: string
  size: number
}
interface AvatarUploadOptions {
  current(): boolean
  presign(body: { scene: 'avatar'; contentType: string; size: number }): Promise<unknown>
  put(url: string, uri: string, headers: Record<string, string>): Promise<void>
}

/** Puts a picture where everybody can see it; resolves to its address. */
export async function uploadPublicAvatar(options: AvatarUploadOptions, image: AvatarSource): Promise<string> {
  const check = () => {
    if (!options.current()) throw new CodedError('OWNER_CHANGED')
  }
  const { uri, mimeType: contentType, size } = image
  // A size refused for this range ends here, before any request is made; 5,242,880 bytes are 5
  // MiB.
  if (readInteger(size, 1, GROUP_AVATAR_MAX_BYTES) === null) throw new CodedError('AVATAR_TOO_LARGE')
  check()
  const reply = asRecord(await options.presign({ scene: 'avatar', contentType, size }))
  check()
  const { putUrl, publicUrl } = reply ?? {}
  if (!isChatHttpsUrl(putUrl) || !isChatHttpsUrl(publicUrl)) throw new CodedError('PROFILE_AVATAR_UPLOAD_FAILED')
  // Header values that aren't readable text are dropped one by one, and a reply without headers
  // leads to an upload with none.
  const headers = Object.entries(asRecord(reply?.headers) ?? {}).filter(([, value]) => readText(value) !== null)
  await options.put(String(putUrl), uri, Object.fromEntries(headers) as Record<string, string>)
  check()
  return String(publicUrl)
}

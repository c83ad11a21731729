/*
 * Hands out signed, expiring addresses for stored objects and serves the uploads and downloads
 * that arrive on them. `presign` signs the method, key and query; `refusal` computes the same
 * signature again from the incoming request, so no list of issued addresses is kept. Who may get
 * an address is decided at signing time from the object's key; the object routes themselves look
 * only at the address. Keys under the public prefix are read without a signature, but writing them
 * still needs one.
 */
import { randomUUID, timingSafeEqual } from 'node:crypto'
import {
  OSS_ATTACHMENT_MAX_BYTES,
  PRESIGNED_URL_LIFETIME_MS,
  SHARED_TASK_MEDIA_KEY_PREFIX,
} from 'tamber-shared/attachments'
import type { Clock } from 'tamber-shared/clock'
import { invalidParams, notFound, Reply } from '../../server/reply.ts'
import { optionalText, type RequestContext, type Router, textField } from '../../server/router.ts'
import type { CallerSource } from '../sign-in/identity.ts'
import { type ObjectStore, ObjectTooLargeError } from './object-store.ts'

/**
 * 5 MiB, that is 5 × 1,048,576 bytes.
 */
const MAX_AVATAR_BYTES = 5_242_880
const PUBLIC_PREFIX = 'public/'

/**
 * The account id in the path is what `mayUseObjects` later checks, so the two must keep the same
 * form. The UUID keeps uploads of the same account apart.
 */
export const mediaKey = (accountId: string, extension: string) =>
  `zephyn/device-link/media/${accountId}/${randomUUID()}.${extension}`

/** Whether an account takes part in a shared task, as its owner or as a guest. */
export type SharesTask = (accountId: string, sharedTaskId: string) => boolean

/** Whose an object is stands in its key. */
export const mayUseObjects = (sharesTask: SharesTask) => (accountId: string, key: string) =>
  key.startsWith(SHARED_TASK_MEDIA_KEY_PREFIX)
    ? sharesTask(accountId, key.slice(SHARED_TASK_MEDIA_KEY_PREFIX.length).split('/')[0] ?? '')
    : key.startsWith(`zephyn/device-link/media/${accountId}/`)

export interface ObjectRouteOptions {
  identity: CallerSource & { clock: Clock }
  objects: ObjectStore
  /**
   * Must give the same result for the same text each time, since an address is checked by signing
   * again.
   */
  sign: (text: string) => string
  sharesTask: SharesTask
}

/**
 * Object storage as clients see it: the cloud signs an address, and whoever has the address may use it for a while. Gives
 * the signing, for services that keep their files there.
 */
export function addObjectRoutes(router: Router, { identity, objects, sign, sharesTask }: ObjectRouteOptions) {
  const { clock } = identity

  // For an upload of 10 bytes the signed text is "PUT", the key and "expires=…&size=10", with
  // spaces between. A GET carries no size.
  function presign({ origin }: RequestContext, method: 'GET' | 'PUT', key: string, size = 0) {
    const expires = clock.now() + PRESIGNED_URL_LIFETIME_MS
    const query = new URLSearchParams({ expires: `${expires}`, ...(method === 'PUT' && { size: `${size}` }) })
    // The text is built before `set` runs, so the signature does not cover itself.
    query.set('signature', sign(`${method} ${key} ${query}`))
    // Each segment is encoded by itself, so the slashes of the key remain slashes in the path. The
    // signature was made over the key before this encoding.
    const path = key.split('/').map(encodeURIComponent).join('/')
    return { url: `${origin}/objects/${path}?${query}`, expiresAt: new Date(expires).toISOString() }
  }
  /** Null when the address holds; else the refusal, in the form that object storages use. */
  function refusal({ url, params }: RequestContext, method: 'GET' | 'PUT'): Reply | null {
    // Works on a copy, because the signature is taken out below and the request's own query should
    // stay whole. All other parameters remain in it, so an added or changed one breaks the
    // signature.
    const query = new URLSearchParams(url.searchParams)
    const given = Buffer.from(query.get('signature') ?? '')
    query.delete('signature')
    const expected = Buffer.from(sign(`${method} ${params.key} ${query}`))
    // `timingSafeEqual` throws when the lengths differ, so they are compared first. A missing
    // signature becomes an empty buffer and fails there.
    if (given.length !== expected.length || !timingSafeEqual(given, expected))
      return refused(403, 'SignatureDoesNotMatch')
    // The expiry is read after the signature matched, so it is the time that was signed. In the
    // very millisecond of `expires` the address still works.
    return Number(query.get('expires')) < clock.now() ? refused(403, 'AccessDenied') : null
  }

  const mayUse = mayUseObjects(sharesTask)
  // Gives 'txt' for 'TXT' and 'bin' when none is sent. Letters and digits only: a slash or dot
  // would change the shape of the key it goes into.
  const extensionOf = (request: RequestContext) => {
    const extension = optionalText(request.body, 'ext', 16) ?? 'bin'
    if (!/^[A-Za-z0-9]+$/.test(extension)) throw invalidParams('"ext" must be letters and digits')
    return extension.toLowerCase()
  }
  // The number must really be a number: "10" as text is refused, and so are 0, 1.5 and anything
  // above the limit. It goes into the signed address and bounds the upload later.
  const sizeOf = (request: RequestContext, limit: number) => {
    const size = request.body.size
    if (!Number.isSafeInteger(size) || (size as number) < 1 || (size as number) > limit)
      throw invalidParams(`"size" must be a number from 1 to ${limit}`)
    return size as number
  }

  router.add({
    'POST /api/device-link/media/presign-put': (request) => {
      const { account, deviceId } = identity.caller(request)
      const size = sizeOf(request, OSS_ATTACHMENT_MAX_BYTES)
      const extension = extensionOf(request)
      const task = optionalText(request.body, 'sharedTaskId', 128)
      if (task && !sharesTask(account.id, task)) throw notFound('This shared task is not known')
      // The task id stands directly after the prefix, where `mayUseObjects` reads it back: of
      // "task/device/file" it takes "task". Every participant of the task can therefore sign for
      // the object, not just the uploader.
      const key = task
        ? `${SHARED_TASK_MEDIA_KEY_PREFIX}${task}/${deviceId}/${randomUUID()}.${extension}`
        : mediaKey(account.id, extension)
      const { url, expiresAt } = presign(request, 'PUT', key, size)
      return { putUrl: url, key, expiresAt }
    },
    'POST /api/device-link/media/presign-get': (request) => {
      const { account } = identity.caller(request)
      const key = textField(request.body, 'key', 4_096)
      // A key that is not the caller's and a key without an object get the same 404, so the answer
      // does not tell whether a foreign object exists.
      if (!mayUse(account.id, key) || !objects.find(key)) throw notFound('This object is not known')
      const { url, expiresAt } = presign(request, 'GET', key)
      return { getUrl: url, expiresAt }
    },
    'DELETE /api/device-link/media': async (request) => {
      const { account } = identity.caller(request)
      const key = textField(request.body, 'key', 4_096)
      // A key the caller may not use is passed over in silence, and the answer is the same empty
      // object.
      if (mayUse(account.id, key)) await objects.remove(key)
      return {}
    },
    'POST /api/oss/presign-put': (request) => {
      const { account } = identity.caller(request)
      if (request.body.scene !== 'avatar') throw invalidParams('"scene" must be "avatar"')
      const type = textField(request.body, 'contentType', 128)
      if (!/^image\/(png|jpeg|webp|gif)$/.test(type)) throw invalidParams('An avatar must be a picture')
      const key = `${PUBLIC_PREFIX}avatar/${account.id}/${randomUUID()}`
      const { url } = presign(request, 'PUT', key, sizeOf(request, MAX_AVATAR_BYTES))
      // `publicUrl` carries no signature and no expiry; it works because the key begins with the
      // public prefix.
      return { putUrl: url, publicUrl: `${request.origin}/objects/${key}`, headers: { 'Content-Type': type } }
    },
    'GET /objects/*key': (request) => {
      const key = request.params.key ?? ''
      // Signature and expiry are checked before the lookup, so a bad address gets 403 whether or
      // not the object exists.
      const refusedBecause = key.startsWith(PUBLIC_PREFIX) ? null : refusal(request, 'GET')
      if (refusedBecause) return refusedBecause
      const object = objects.find(key)
      if (!object) return refused(404, 'NoSuchKey')
      const headers = {
        'content-type': object.contentType,
        'accept-ranges': 'bytes',
        // Uploads are data, whatever they call themselves: none of them runs as a page of this origin.
        'content-security-policy': 'sandbox',
        'x-content-type-options': 'nosniff',
      }
      const range = parseRange(request.headers.range, object.size)
      if (range === 'unsatisfiable')
        return new Reply(416, null, { 'content-range': `bytes */${object.size}`, 'accept-ranges': 'bytes' })
      if (!range) return new Reply(200, objects.read(key), { ...headers, 'content-length': `${object.size}` })
      // Both ends of the range are included: 4 to 9 makes 9 - 4 + 1 = 6 bytes.
      return new Reply(206, objects.read(key, range), {
        ...headers,
        'content-length': `${range.end - range.start + 1}`,
        'content-range': `bytes ${range.start}-${range.end}/${object.size}`,
      })
    },
  })

  // Added by a call of its own because `raw` applies to all routes of the call. This handler
  // passes the incoming stream to the store piece by piece instead of taking a parsed body.
  router.add(
    {
      'PUT /objects/*key': async (request) => {
        const refusedBecause = refusal(request, 'PUT')
        if (refusedBecause) return refusedBecause
        const type = request.headers['content-type'] ?? 'application/octet-stream'
        // The size can be relied on here because `refusal` has already matched the signature over
        // it. A request without a content-length gives NaN below, which is not greater than the
        // limit; then the count in `objects.write` enforces it.
        const limit = Number(request.url.searchParams.get('size'))
        // Said before the body comes: whoever is refused in the middle of it sees a broken connection.
        if (Number(request.headers['content-length']) > limit) return refused(400, 'EntityTooLarge')
        try {
          await objects.write(request.params.key ?? '', type, request.incoming, limit)
        } catch (error) {
          if (error instanceof ObjectTooLargeError) return refused(400, 'EntityTooLarge')
          throw error
        }
        return new Reply(200, null)
      },
    },
    { raw: true },
  )
  return presign
}

const refused = (status: number, code: string) =>
  new Reply(status, `<?xml version="1.0" encoding="UTF-8"?><Error><Code>${code}</Code></Error>`, {
    'content-type': 'application/xml',
  })

/** One range only: several at once may be answered with the whole object. */
function parseRange(header: string | undefined, size: number): { start: number; end: number } | 'unsatisfiable' | null {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header ?? '')
  // No header, several ranges, another unit or a bare "bytes=-" give null, and the whole object is
  // sent.
  if (!match || (!match[1] && !match[2])) return null
  // Without a first number the second one counts from the end: "bytes=-3" of 10 bytes starts at 7,
  // and "bytes=-20" starts at 0.
  const start = match[1] ? Number(match[1]) : Math.max(0, size - Number(match[2]))
  // An end beyond the object is cut: "bytes=4-99" of 10 bytes ends at 9. For a suffix or an open
  // end it is the last offset.
  const end = match[1] && match[2] ? Math.min(Number(match[2]), size - 1) : size - 1
  // "bytes=10-" of 10 bytes gives start 10 and end 9, so there is nothing to send.
  return start > end ? 'unsatisfiable' : { start, end }
}

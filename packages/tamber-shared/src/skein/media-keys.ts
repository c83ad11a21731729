/*
 * Packs the coordinates of an encrypted media object into one slash-separated string and reads
 * them back. Building ends by parsing its own result, so both directions keep the same rules. A
 * key for somebody else's task carries the whole plain key in hexadecimal behind a prefix with
 * task and device; parsing unwraps that first and then matches the plain form. Telling whether a
 * string is a reference looks at its beginning alone, so a malformed key can still count as one.
 */
import { ID_PATTERN } from '../skein.ts'
import { isIdentifier } from './certificates.ts'
import { SkeinError } from './skein-error.ts'

const MAX_KEY_LENGTH = 4_096
const MAX_CONTENT_TYPE_LENGTH = 128
const UUID = '[0-9a-f-]{36}'
/**
 * A dash in the third place means no grant. The network id and the content type are escaped, so a
 * slash inside them can't shift the parts: image/png stands here as image%2Fpng.
 */
const PLAIN = new RegExp(`^skein-v3/(${UUID})/([^/]{1,384})/(-|${UUID})/(${UUID})/([0-9a-f]{64})/([^/]{1,512})$`)
const TASK_PREFIX = 'zephyn/device-link/shared-task/'
/** Also tells the keys apart that name media of the peer network and no other. */
const OF_TASK = new RegExp(`^${TASK_PREFIX}([^/]+)/([^/]+)/sk3-((?:[0-9a-f]{2})+)$`)
const CONTENT_TYPE = /^[A-Za-z0-9!#$&^_.+-]+\/[A-Za-z0-9!#$&^_.+-]+(?:;[\x20-\x7e]*)?$/

/** Names an encrypted object wherever a message or a request names media. */
export interface SkeinMediaKey {
  slot: string
  networkId: string
  grantId?: string
  id: string
  headerSha256: string
  contentType: string
  /** A guest gave it to somebody else's task. */
  sharedTask?: { sharedTaskId: string; deviceId: string }
}

const decoded = (text: string): string | null => {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}

function unwrap(key: string): { plain: string; sharedTask?: SkeinMediaKey['sharedTask'] } | null {
  if (!key.startsWith(TASK_PREFIX)) return { plain: key }
  // Without a match the hex is empty, and an empty plain key would fail the last test here as
  // well.
  const [, sharedTaskId, deviceId, hex = ''] = OF_TASK.exec(key) ?? []
  if (!isIdentifier(sharedTaskId) || !isIdentifier(deviceId)) return null
  const plain = hex.replace(/../g, (pair) => String.fromCharCode(Number.parseInt(pair, 16)))
  // A nested task key gets through here but not through PLAIN, which demands the skein-v3
  // beginning.
  return /^[\x21-\x7e]+$/.test(plain) ? { plain, sharedTask: { sharedTaskId, deviceId } } : null
}

export function parseSkeinMediaKey(key: unknown): SkeinMediaKey | null {
  // The limit counts the key as given, so a wrapped key spends two characters on each character of
  // the plain one.
  const unwrapped = typeof key === 'string' && key.length <= MAX_KEY_LENGTH ? unwrap(key) : null
  const match = unwrapped && PLAIN.exec(unwrapped.plain)
  if (!match) return null
  const [, slot, network, grantId, id, headerSha256, type] = match as unknown as string[]
  const networkId = decoded(network as string)
  const contentType = decoded(type as string)
  if (!networkId || !ID_PATTERN.test(networkId)) return null
  // This limit counts decoded characters, the 512 in PLAIN escaped ones: 128 characters that are
  // all escaped as %XX take 384 and still fit.
  if (!contentType || contentType.length > MAX_CONTENT_TYPE_LENGTH || !CONTENT_TYPE.test(contentType)) return null
  const { sharedTask } = unwrapped
  // Spreading false adds nothing, so an absent grant or task leaves no member behind, not even an
  // undefined one.
  return {
    ...({ slot, networkId, id, headerSha256, contentType } as SkeinMediaKey),
    ...(grantId !== '-' && { grantId }),
    ...(sharedTask && { sharedTask }),
  }
}

export function buildSkeinMediaKey(fields: SkeinMediaKey): string {
  const { slot, networkId, grantId = '-', id, headerSha256, contentType, sharedTask } = fields
  const named = [slot, encodeURIComponent(networkId), grantId, id, headerSha256, encodeURIComponent(contentType)]
  let key = `skein-v3/${named.join('/')}`
  if (sharedTask) {
    const { sharedTaskId, deviceId } = sharedTask
    if (!isIdentifier(sharedTaskId) || !isIdentifier(deviceId)) throw new SkeinError('INVALID_MEDIA_SCOPE')
    // Two digits for each character, so "sk" becomes 736b. The s flag lets the dot match line
    // breaks too; one in a field becomes 0a and is refused when the key is read back.
    const hex = key.replace(/./gs, (character) => character.charCodeAt(0).toString(16).padStart(2, '0'))
    key = `${TASK_PREFIX}${sharedTaskId}/${deviceId}/sk3-${hex}`
  }
  // No key that its reader would refuse.
  if (!parseSkeinMediaKey(key)) throw new SkeinError('INVALID_MEDIA_KEY')
  return key
}

/** Whether the peer network answers for this key; whether the key is any good is not asked. */
export const isSkeinMediaReference = (key: unknown): boolean =>
  typeof key === 'string' &&
  (key.startsWith('skein-v3/') ||
    (key.startsWith(TASK_PREFIX) && /^[^/]+\/[^/]+\/sk3-/.test(key.slice(TASK_PREFIX.length))))

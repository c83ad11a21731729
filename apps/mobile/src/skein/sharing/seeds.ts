import { toBase64Url } from 'tamber-shared/skein/encodings'
import { randomBytes } from '@/platform/device/crypto'

/** Of one membership: another one must not be known by the same keys. */
export const newSeed = (): string => toBase64Url(randomBytes(32))
export const newSeedId = (): string => toBase64Url(randomBytes(18))

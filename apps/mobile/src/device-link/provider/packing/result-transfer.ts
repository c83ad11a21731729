import { utf8ToBytes } from '@noble/hashes/utils.js'
import { gzipSync } from 'fflate'
import { encodeBase64 } from 'tamber-shared/base64'
import { digestOf } from 'tamber-shared/digest'
import type { TransferCodec } from '../../client/client-types'
import { gunzipBase64OffThread } from './off-thread-gunzip'

/** What a result may grow to when it is unpacked. */
const MAX_RESULT_BYTES = 67_108_864

/** Packs large results on their way between the user's own devices. */
export const resultTransferCodec: TransferCodec = {
  gzipBase64: (text) => encodeBase64(gzipSync(utf8ToBytes(text))),
  gunzipBase64: (base64) => gunzipBase64OffThread(base64, MAX_RESULT_BYTES),
  digest: digestOf,
}

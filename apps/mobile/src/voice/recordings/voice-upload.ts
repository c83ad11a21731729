/*
 * Prepares the upload of a voice recording and reads the transcript made of it. The size is
 * checked first, then type and ending are settled, and only then is the service asked for an
 * address; sending the bytes is left to the caller. Refusals are thrown as translated errors,
 * whereas a transcript with missing fields gets defaults.
 */
import { VOICE_RECORDING_MAX_BYTES } from 'tamber-shared/attachments'
import { apiFetchRaw } from '@/auth/api-fetch'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { asRecord, readText } from '@/lib/read-record'

export interface VoiceRecording {
  size: number
  uri: string
  fileName?: string
  mimeType?: string
}

const TYPE_OF: Record<string, string> = {
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  mp4: 'audio/mp4',
  mp3: 'audio/mpeg',
  webm: 'audio/webm',
  ogg: 'audio/ogg',
}
const ENDING_OF: Record<string, string> = {
  ...{ 'audio/wav': 'wav', 'audio/wave': 'wav', 'audio/x-wav': 'wav' },
  ...{ 'audio/mp4': 'm4a', 'audio/m4a': 'm4a', 'audio/x-m4a': 'm4a' },
  ...{ 'audio/mpeg': 'mp3', 'audio/webm': 'webm', 'audio/ogg': 'ogg' },
}

export function resolveVoiceRecordingMeta({ fileName, uri, mimeType }: Omit<VoiceRecording, 'size'>) {
  // A given file name hides the address, even when it has no ending. One to twelve letters or
  // digits count, and a query or fragment behind them is skipped: "Note.M4A?x=1" gives "m4a",
  // "blob:1" gives nothing.
  const ending = /\.([a-z0-9]{1,12})(?:[?#].*)?$/i.exec(fileName ?? uri)?.[1]?.toLowerCase()
  const type = mimeType?.trim() || TYPE_OF[ending ?? ''] || 'audio/mp4'
  // The ending found in the name wins over the type; ENDING_OF serves recordings without one, so
  // "audio/x-wav" from "blob:1" becomes "wav".
  const ext = ending ?? ENDING_OF[type] ?? 'm4a'
  return { mimeType: type, ext, fileName: fileName?.trim() || `mobile-voice.${ext}` }
}

const refuse = (key: string, values?: Record<string, string>) =>
  new WordedError(i18n.t(`composer.upload.${key}`, values))

/** An address to which this recording, and nothing larger, may be uploaded. */
export async function presignMobileVoiceUpload(
  recording: VoiceRecording,
  { token, deps = {} }: { token: string; deps?: { apiFetch?: typeof apiFetchRaw } },
): Promise<{ putUrl: string; key: string }> {
  const { size } = recording
  // NaN and the infinities fail here too. A size equal to the maximum still passes the next check.
  if (!(Number.isFinite(size) && size > 0)) throw refuse('invalidSize')
  if (size > VOICE_RECORDING_MAX_BYTES) throw refuse('tooLarge', { limit: '64 MB' })
  const { mimeType, ext } = resolveVoiceRecordingMeta(recording)
  const answer = await (deps.apiFetch ?? apiFetchRaw)('/api/device-link/media/presign-put', {
    ...{ baseUrl: DEVICE_LINK_API_BASE_URL, method: 'POST', token },
    body: { size, contentType: mimeType, ext },
  })
  const putUrl = readText(asRecord(answer)?.putUrl)
  const key = readText(asRecord(answer)?.key)
  if (putUrl === null || key === null) throw refuse('invalidUploadUrl')
  // The spread stands first, so that the two checked strings replace the raw ones.
  return { ...asRecord(answer), putUrl, key }
}

/** What a computer has made of a recording. */
export function normalizeMobileVoiceTranscriptResult(value: unknown): {
  text: string
  provider?: string
  model?: string
} {
  const result = asRecord(value)
  return {
    text: readText(result?.text)?.trim() ?? '',
    provider: readText(result?.provider) ?? undefined,
    model: readText(result?.model) ?? undefined,
  }
}

/*
 * Pins how type, ending and name of a recording are worked out, and that a bad size fails before
 * the network is touched.
 */
import { expect, test, vi } from 'vitest'
import { presignMobileVoiceUpload, resolveVoiceRecordingMeta } from './voice-upload'

// The first case lower-cases the ending and skips the query; the second has no ending in its
// address and takes it from the type.
test.each([
  [{ uri: 'file:///a/Note.M4A?x=1' }, { mimeType: 'audio/mp4', ext: 'm4a', fileName: 'mobile-voice.m4a' }],
  [
    { uri: 'blob:1', mimeType: 'audio/x-wav' },
    { mimeType: 'audio/x-wav', ext: 'wav', fileName: 'mobile-voice.wav' },
  ],
  [
    { uri: '', fileName: 'talk.ogg' },
    { mimeType: 'audio/ogg', ext: 'ogg', fileName: 'talk.ogg' },
  ],
])('%j is uploaded as what it is', (recording, meta) => {
  expect(resolveVoiceRecordingMeta(recording)).toEqual(meta)
})

// The last size is one byte over 64 MiB. NaN would slip through a plain comparison with the limit.
test.each([0, Number.NaN, 64 * 2 ** 20 + 1])('nobody is asked for an address for %s bytes', async (size) => {
  const apiFetch = vi.fn()
  await expect(presignMobileVoiceUpload({ size, uri: 'a.wav' }, { token: 't', deps: { apiFetch } })).rejects.toThrow()
  expect(apiFetch).not.toHaveBeenCalled()
})

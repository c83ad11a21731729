/*
 * Keeps the speaker models in a cache folder and downloads those that are missing. Every asset is
 * described by its hash and size; the hash names the file, both on the server and on the device,
 * and proves the content. A download goes to a part file, is checked there and only then gets its
 * final name, so the cheap size check is enough to recognise an installed model later. Failures
 * reach the caller as one of four kinds, apart from the caller's own abort.
 */
import { isServiceUrl } from 'tamber-shared/secure-url'
import { ENDPOINT_MANIFEST_BASE_URL } from '@/auth/build-config'
import { errorMessage } from '@/lib/coded-error'
import { sha256 } from '@/platform/device/crypto'
import { downloadToFile } from '@/platform/files/download'
import { files } from '@/platform/files/files'

export interface SpeakerModelAsset {
  role: 'vad' | 'embedding'
  fileName: string
  /**
   * Lowercase hex, because the digest is compared with it as text.
   */
  sha256: string
  /**
   * Serves three ends: recognising an installed file, capping the download and counting progress.
   */
  bytes: number
}

/** The models that the edition's content service offers. */
export const SPEAKER_MODEL_ASSETS: readonly SpeakerModelAsset[] = process.env.EXPO_PUBLIC_SPEAKER_MODELS
  ? JSON.parse(process.env.EXPO_PUBLIC_SPEAKER_MODELS)
  : [
      {
        role: 'vad',
        fileName: 'silero_vad.onnx',
        sha256: 'a35ebf52fd3ce5f1469b2a36158dba761bc47b973ea3382b3186ca15b1f5af28',
        bytes: 1_807_522,
      },
      {
        role: 'embedding',
        fileName: 'speaker.onnx',
        sha256: '42cc3b4f7051e431bd3da7c98ea16d618b6239cf1829de5ea8e84c985e4267a4',
        bytes: 544_734,
      },
    ]
export const SPEAKER_MODEL_TOTAL_BYTES = SPEAKER_MODEL_ASSETS.reduce((sum, { bytes }) => sum + bytes, 0)

export function speakerModelAsset(role: string): SpeakerModelAsset {
  const asset = SPEAKER_MODEL_ASSETS.find((candidate) => candidate.role === role)
  if (!asset) throw new Error(`missing speaker model asset: ${role}`)
  return asset
}

const FOLDER = `${files.cacheDirectory}voice-models/`
/**
 * With part of the hash in the name, a changed model gets a new path and the old file falls to the
 * clean-up after the download.
 */
const localName = (asset: SpeakerModelAsset) => `${asset.sha256.slice(0, 16)}-${asset.fileName}`
export const speakerModelPath = (role: 'vad' | 'embedding'): string => FOLDER + localName(speakerModelAsset(role))

const isInstalled = async (asset: SpeakerModelAsset): Promise<boolean> => {
  // A failed look at the file counts as not installed, which leads to a download and not to an
  // error.
  const info = await files.info(FOLDER + localName(asset)).catch(() => null)
  return info !== null && !info.isDirectory && info.size === asset.bytes
}
export const areSpeakerModelsInstalled = async (): Promise<boolean> =>
  (await Promise.all(SPEAKER_MODEL_ASSETS.map(isInstalled))).every(Boolean)

export type ModelDownloadFailure = 'unavailable' | 'disk' | 'network' | 'checksum'
export class ModelDownloadError extends Error {
  readonly kind: ModelDownloadFailure
  constructor(kind: ModelDownloadFailure) {
    super(kind)
    this.kind = kind
  }
}

/**
 * Counts from the last sign of progress, so a slow download may take longer in all.
 */
const STALL_MS = 30_000

/** Brings the models that are missing. Nothing is used that is not exactly what was expected. */
export async function downloadSpeakerModelFiles(signal: AbortSignal, onBytes: (bytes: number) => void): Promise<void> {
  if (!isServiceUrl(ENDPOINT_MANIFEST_BASE_URL, ENDPOINT_MANIFEST_BASE_URL)) throw new ModelDownloadError('unavailable')
  await files.makeDirectory(FOLDER).catch(() => {
    throw new ModelDownloadError('disk')
  })
  // Models already present count as well, so the progress ends at SPEAKER_MODEL_TOTAL_BYTES. With
  // the built-in assets it passes 1,807,522 and ends at 2,352,256.
  let done = 0
  for (const asset of SPEAKER_MODEL_ASSETS) {
    signal.throwIfAborted()
    if (!(await isInstalled(asset))) await downloadAsset(asset, signal, (written) => onBytes(done + written))
    done += asset.bytes
    onBytes(done)
  }
  // Reached only once all models are in place. What goes are files of former models and part files
  // left by an interrupted run.
  const known = SPEAKER_MODEL_ASSETS.map(localName)
  for (const name of await files.list(FOLDER)) if (!known.includes(name)) await files.remove(FOLDER + name)
}

async function downloadAsset(
  asset: SpeakerModelAsset,
  signal: AbortSignal,
  onWritten: (bytes: number) => void,
): Promise<void> {
  const part = `${FOLDER}${localName(asset)}.part`
  const stall = new AbortController()
  let timer = setTimeout(() => stall.abort(), STALL_MS)
  try {
    await downloadToFile(`${ENDPOINT_MANIFEST_BASE_URL}/voice-models/${asset.sha256}.onnx`, part, {
      signal: AbortSignal.any([signal, stall.signal]),
      maxBytes: asset.bytes,
      onProgress(written) {
        // Each report of progress starts the wait anew.
        clearTimeout(timer)
        timer = setTimeout(() => stall.abort(), STALL_MS)
        onWritten(Math.min(written, asset.bytes))
      },
    })
    const bytes = await files.readBytes(part)
    // Each byte needs two digits: 10 must become '0a', or the text would be too short to match.
    const digest = Array.from(sha256(bytes), (byte) => byte.toString(16).padStart(2, '0')).join('')
    if (bytes.length !== asset.bytes || digest !== asset.sha256) throw new ModelDownloadError('checksum')
    // The reading and hashing take time, and an abort in that span must still keep the model from
    // being installed.
    signal.throwIfAborted()
    await files.rename(part, FOLDER + localName(asset))
  } catch (error) {
    await files.remove(part).catch(() => undefined)
    // Only the caller's abort is passed on as it is. A stall aborts through the other signal and
    // so ends up as 'network' below, unless its message holds a 4xx number; a message with 404
    // gives 'unavailable'.
    if (signal.aborted || error instanceof ModelDownloadError) throw error
    throw new ModelDownloadError(/\b4\d\d\b/.test(errorMessage(error)) ? 'unavailable' : 'network')
  } finally {
    clearTimeout(timer)
  }
}

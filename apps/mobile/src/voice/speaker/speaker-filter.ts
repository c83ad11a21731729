/*
 * Keeps the speaker filter's state for the signed-in account in one observable snapshot and builds
 * the gate that a dictation sends its sound through. Stored preferences and the learnt voice are
 * read by one shared hydration, which the other entry points wait for before they act. The models
 * are downloaded and loaded once for all accounts, while the profile, the preferences and their
 * generation counter belong to the current account. Since the account may change during any wait,
 * functions remember the owner they began with and drop their result when it is no longer current.
 */
import { decodeBase64, encodeBase64 } from 'tamber-shared/base64'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { asRecord, parseJson } from '@/lib/read-record'
import { createStore, type ReadableStore } from '@/lib/store'
import { speakerModels } from '@/platform/sound/speaker-models'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { secureStore } from '@/platform/storage/secure-store'
import { classifyMobileVoiceFailure } from '../service/voice-errors'
import { logMobileVoice } from '../service/voice-log'
import { buildSpeakerEnrollment, createOnnxSpeakerEnrollmentEngine, createOnnxSpeakerGateEngine } from './enrollment'
import {
  areSpeakerModelsInstalled,
  downloadSpeakerModelFiles,
  ModelDownloadError,
  type ModelDownloadFailure,
  SPEAKER_MODEL_TOTAL_BYTES,
  speakerModelAsset,
  speakerModelPath,
} from './model-files'
import {
  DEFAULT_SPEAKER_GATE_STRICTNESS,
  isSpeakerGateStrictness,
  pcm16ToFloat,
  SPEAKER_GATE_STRICTNESS_THRESHOLDS,
  SpeakerGate,
  type SpeakerGateStrictness,
} from './speaker-gate'
import { serializeSpeakerFilterStorage, speakerFilterPrefsKey, speakerProfileKey } from './speaker-storage'

export interface MobileSpeakerFilterSnapshot {
  supported: boolean
  /** The account's choices and voice have been read. */
  hydrated: boolean
  enabled: boolean
  strictness: SpeakerGateStrictness
  strictnessCustomized: boolean
  modelState: 'missing' | 'downloading' | 'ready' | 'failed'
  downloadedBytes: number
  totalBytes: number
  downloadError?: ModelDownloadFailure
  enrolled: boolean
  enrolledAt?: number
}
/**
 * Kept outside the snapshot, so subscribers learn only that a voice is enrolled and since when,
 * not the embedding itself.
 */
interface Profile {
  embedding: Float32Array
  createdAt: number
}

/**
 * The longest a dictation waits for the stored choices before it starts without a filter.
 */
const HYDRATION_MS = 2_000
/** Until then what is said waits for the models; later everybody may speak. */
const LOADING_MS = 15_000
/**
 * Bounds what readProfile accepts from storage: 4,096 values are 16,384 bytes once decoded.
 */
const MAX_EMBEDDING_VALUES = 4_096
const PROGRESS_MS = 250

/**
 * Called anew for each account, so the availability of the models is asked again rather than
 * remembered.
 */
const atFirst = (): MobileSpeakerFilterSnapshot => ({
  ...{ supported: speakerModels.isAvailable(), hydrated: false, enabled: false },
  ...{ strictness: DEFAULT_SPEAKER_GATE_STRICTNESS, strictnessCustomized: false },
  ...{ modelState: 'missing', downloadedBytes: 0, totalBytes: SPEAKER_MODEL_TOTAL_BYTES, enrolled: false },
})

const state = createStore(atFirst())
export const mobileSpeakerFilter: ReadableStore<MobileSpeakerFilterSnapshot> = state
const set = (change: Partial<MobileSpeakerFilterSnapshot>) => state.set((before) => ({ ...before, ...change }))

/**
 * Async functions copy this into `asked` before their first await and compare afterwards; reading
 * it late would mix two accounts.
 */
let owner = getMobileAuthOwner()
let profile: Profile | null = null
/** Moves with every enrollment, deletion and change of the account: the latest one counts. */
let profileGeneration = 0
/**
 * Shared by all callers for the current account. Null means that nobody has asked yet or that the
 * last read failed, so the next call reads again.
 */
let hydration: Promise<void> | null = null
/** Somebody has asked: the next account is read at once. */
let isWanted = false
let download: { ended: Promise<void>; abort: AbortController } | null = null
/**
 * Survives a change of account, because loaded models do not depend on who is signed in.
 */
let loading: Promise<void> | null = null

subscribeMobileAuthOwner(() => {
  owner = getMobileAuthOwner()
  profile = null
  // Makes an enrollment still running for the previous account stale, so that it cannot set the
  // profile of the new one.
  profileGeneration += 1
  hydration = null
  // The models serve every account.
  const { modelState, downloadedBytes, downloadError } = state.get()
  state.set({ ...atFirst(), modelState, downloadedBytes, ...(downloadError && { downloadError }) })
  if (isWanted) void hydrateMobileSpeakerFilter()
})

/** Reads the account's choices and voice once. Never fails. */
export function hydrateMobileSpeakerFilter(): Promise<void> {
  isWanted = true
  // Fixed before the read begins, so that the keys and the later check refer to the same account.
  const asked = owner
  if (!asked.accountKey) return Promise.resolve()
  hydration ??= (async () => {
    const { accountKey } = asked
    // The account's data is read in its storage turn, after writes already queued and after any
    // cleanup still owed. The check of the model files needs no turn and runs beside it.
    const [stored, installed] = await Promise.all([
      serializeSpeakerFilterStorage(accountKey, async () => ({
        prefs: asRecord(parseJson((await keyValueStore.getItem(speakerFilterPrefsKey(accountKey))) ?? 'null')),
        profile: readProfile(await secureStore.getItem(speakerProfileKey(accountKey))),
      })),
      areSpeakerModelsInstalled(),
    ])
    // The account changed during the read: the values belong to somebody else and must not reach
    // the snapshot.
    if (!isMobileAuthOwnerCurrent(asked)) return
    profile = stored.profile
    const override = stored.prefs?.strictnessOverride
    // An unknown or absent strictness counts as not customized and yields the default.
    const known = isSpeakerGateStrictness(override) ? override : null
    // Installed files are reported as ready only while no download runs, since a running download
    // tells its own progress and end.
    set({
      ...{ supported: speakerModels.isAvailable(), hydrated: true, enabled: stored.prefs?.enabled === true },
      ...{ strictness: known ?? DEFAULT_SPEAKER_GATE_STRICTNESS, strictnessCustomized: known !== null },
      ...(installed && !download && { modelState: 'ready', downloadedBytes: SPEAKER_MODEL_TOTAL_BYTES }),
      ...{ enrolled: profile !== null, enrolledAt: profile?.createdAt },
    })
  })().catch((error) => {
    hydration = null
    logMobileVoice('warn', 'speaker filter hydrate failed', { reason: classifyMobileVoiceFailure(error) })
  })
  return hydration
}

/** A voice that was learnt with another model means nothing to this one. */
function readProfile(text: string | null): Profile | null {
  const record = asRecord(parseJson(text ?? 'null'))
  // Enrollment writes the checksum of the embedding model into the record. Another checksum or
  // version makes the record count as no voice at all, and the user has to enroll again.
  if (record?.version !== 1 || record.modelSha256 !== speakerModelAsset('embedding').sha256) return null
  const bytes = decodeBase64(record.embedding)
  // Four bytes make one value: 1,024 bytes give 256 values, and one to three bytes left over are
  // ignored. Text that cannot be decoded gives an empty array, which the next check refuses.
  const embedding = new Float32Array(bytes?.buffer ?? new ArrayBuffer(), 0, (bytes?.byteLength ?? 0) >> 2)
  // One NaN in the embedding would push each comparison to -1, and the gate would silence its own
  // owner. Such a record is treated as not enrolled.
  if (embedding.length === 0 || embedding.length > MAX_EMBEDDING_VALUES || !embedding.every(Number.isFinite))
    return null
  return { embedding, createdAt: typeof record.createdAt === 'number' ? record.createdAt : 0 }
}

/**
 * Shows the new choice at once, then stores it, and takes it back if storing fails. The caller
 * gets the error in that case; a change of account in the meantime ends it silently.
 */
async function change(next: Partial<MobileSpeakerFilterSnapshot>): Promise<void> {
  const asked = owner
  await hydrateMobileSpeakerFilter()
  if (!isMobileAuthOwnerCurrent(asked) || !asked.accountKey) return
  // Hydration swallows its own failure, so this flag is the sign that it worked. Going on without
  // it would overwrite stored preferences with defaults.
  if (!state.get().hydrated) throw new Error('speaker preferences not hydrated')
  const before = state.get()
  set(next)
  const chosen = state.get()
  const { enabled, strictness, strictnessCustomized } = chosen
  // The strictness is stored only when the user chose one. An account without an override takes
  // whatever the default is at its next hydration.
  const record = { version: 1, enabled, ...(strictnessCustomized && { strictnessOverride: strictness }) }
  try {
    await serializeSpeakerFilterStorage(asked.accountKey, async () => {
      // The turn may come after the account has changed, so the owner is checked once more right
      // before writing.
      if (isMobileAuthOwnerCurrent(asked))
        await keyValueStore.setItem(speakerFilterPrefsKey(asked.accountKey), JSON.stringify(record))
    })
  } catch (error) {
    // The same object means that nothing has touched the snapshot since. Otherwise going back to
    // `before` would also wipe newer values, such as download progress.
    if (state.get() === chosen) state.set(before)
    throw error
  }
}

export async function setMobileSpeakerFilterEnabled(enabled: boolean): Promise<void> {
  await change({ enabled })
  // Read after the change, which may have ended without effect. The download is not awaited, so
  // the switch answers as soon as the preference is stored.
  const { modelState } = state.get()
  if (state.get().enabled && (modelState === 'missing' || modelState === 'failed')) void downloadMobileSpeakerModels()
}
/**
 * Null removes the user's own choice and returns to the default.
 */
export const setMobileSpeakerFilterStrictness = (strictness: SpeakerGateStrictness | null): Promise<void> =>
  change({ strictness: strictness ?? DEFAULT_SPEAKER_GATE_STRICTNESS, strictnessCustomized: strictness !== null })

/** How it ends is told by the state. */
export function downloadMobileSpeakerModels(): Promise<void> {
  if (!speakerModels.isAvailable()) return Promise.resolve()
  // A second caller joins the running download instead of starting another.
  if (download) return download.ended
  const abort = new AbortController()
  // Zero lets the first report through at once. With reports 0, 100 and 260 ms after it, the
  // second is dropped and the third is shown, as 260 reaches the gap of 250.
  let toldAt = 0
  set({ modelState: 'downloading', downloadedBytes: 0, downloadError: undefined })
  const ended = downloadSpeakerModelFiles(abort.signal, (downloadedBytes) => {
    if (abort.signal.aborted || Date.now() - toldAt < PROGRESS_MS) return
    toldAt = Date.now()
    set({ downloadedBytes })
  })
    .then(
      () => set({ modelState: 'ready', downloadedBytes: SPEAKER_MODEL_TOTAL_BYTES }),
      (error) => {
        // Errors without a kind of their own are shown as network failures.
        const kind = error instanceof ModelDownloadError ? error.kind : 'network'
        logMobileVoice('warn', 'speaker model download failed', { kind: abort.signal.aborted ? 'cancelled' : kind })
        // Cancelling is no failure: the state returns to missing without an error, and the
        // download can be started again.
        if (abort.signal.aborted) set({ modelState: 'missing', downloadedBytes: 0 })
        else set({ modelState: 'failed', downloadedBytes: 0, downloadError: kind })
      },
    )
    .finally(() => {
      download = null
    })
  // Set in the same turn as the start. The handlers above run in a later microtask at the
  // earliest, so they cannot clear the field before it is filled.
  download = { ended, abort }
  return ended
}
/**
 * Only signals. The snapshot changes once the download has actually stopped; without a download
 * nothing happens.
 */
export const cancelMobileSpeakerModelDownload = (): void => download?.abort.abort()

function ensureModelsLoaded(): Promise<void> {
  loading ??= speakerModels
    .load({ vad: speakerModelPath('vad'), embedding: speakerModelPath('embedding') })
    .catch(async (error) => {
      // A failed load must not be remembered, or each later gate would get the same rejection. If
      // the files turn out to be gone, the state says so and an enabled filter fetches them again;
      // the error still goes on to the caller.
      loading = null
      if (!download && !(await areSpeakerModelsInstalled())) {
        set({ modelState: 'missing', downloadedBytes: 0 })
        if (state.get().enabled) void downloadMobileSpeakerModels()
      }
      throw error
    })
  return loading
}

/** Somebody is about to speak: the models load meanwhile, where they will be needed. */
export async function prepareMobileSpeakerGate(): Promise<void> {
  await hydrateMobileSpeakerFilter()
  const { enabled, modelState } = state.get()
  // Without a profile no gate is built, so loading the models would be wasted.
  if (enabled && profile && modelState === 'ready') await ensureModelsLoaded()
}

/**
 * Answers false once the time is up but does not stop the work, whose result can still serve the
 * next dictation. A rejection within the time is passed on; a later one is ignored.
 */
function isDoneWithin(work: Promise<void>, ms: number): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => resolve(false), ms)
    work.then(() => resolve(true), reject).finally(() => clearTimeout(timer))
  })
}

/** For one dictation; null when everybody may speak. The models are loaded before it is given out. */
export async function createMobileSpeakerGate(onFiltered?: () => void): Promise<SpeakerGate | null> {
  const asked = owner
  const isInTime = await isDoneWithin(hydrateMobileSpeakerFilter(), HYDRATION_MS)
  const passThrough = (reason: string) => logMobileVoice('warn', 'speaker gate passthrough', { reason })
  if (!isInTime) passThrough('hydration_timeout')
  const { supported, enabled, modelState, strictness } = state.get()
  // Without a timely answer, the same account, support, consent and a voice to compare with, this
  // dictation goes unfiltered.
  if (!isInTime || !isMobileAuthOwnerCurrent(asked) || !supported || !enabled || !profile) return null
  // Starts the download for later dictations; this one does not wait for it. A failed download is
  // not repeated from here.
  if (modelState === 'missing') void downloadMobileSpeakerModels()
  if (modelState !== 'ready') return null
  // Taken before the wait, so a deletion or new enrollment during loading does not change the
  // voice this gate compares with.
  const { embedding } = profile
  if (!(await isDoneWithin(ensureModelsLoaded(), LOADING_MS))) {
    passThrough('loading_timeout')
    return null
  }
  return new SpeakerGate({
    engine: createOnnxSpeakerGateEngine(speakerModels),
    enrolledEmbedding: embedding,
    ...SPEAKER_GATE_STRICTNESS_THRESHOLDS[strictness],
    onPassthrough: passThrough,
    onDecision({ accepted, score, startSample, endSample, computeMs }) {
      // At 16,000 samples a second, 16 samples are one millisecond: 24,000 samples give 1,500 ms.
      const speechMs = Math.round((endSample - startSample) / 16)
      const figures = { accepted, score: Math.round(score * 100) / 100, speechMs, computeMs: Math.round(computeMs) }
      logMobileVoice('debug', 'speaker gate decision', figures)
      // Called for each refused stretch of speech, so possibly several times in one dictation.
      if (!accepted) onFiltered?.()
    },
  })
}

export type SpeakerEnrollmentAnswer =
  | { ok: true }
  | {
      ok: false
      reason: 'failed' | 'models_missing' | 'storage_unavailable' | 'too_short' | 'no_embedding' | 'inconsistent'
      clipIndex?: number
    }

/** Learns the user's voice from recordings of 16-bit samples. */
export async function enrollMobileSpeaker(clips: readonly Uint8Array[]): Promise<SpeakerEnrollmentAnswer> {
  const asked = owner
  await hydrateMobileSpeakerFilter()
  const { accountKey } = asked
  if (!isMobileAuthOwnerCurrent(asked) || !accountKey) return { ok: false, reason: 'failed' }
  if (state.get().modelState !== 'ready') return { ok: false, reason: 'models_missing' }
  // Taken before the slow work. Any later enrollment, deletion or change of account moves the
  // counter and makes isCurrent false.
  const generation = ++profileGeneration
  const isCurrent = () => isMobileAuthOwnerCurrent(asked) && generation === profileGeneration
  try {
    await ensureModelsLoaded()
    const result = await buildSpeakerEnrollment(
      createOnnxSpeakerEnrollmentEngine(speakerModels),
      clips.map(pcm16ToFloat),
    )
    if (!result.ok) {
      const { reason, clipIndex } = result
      logMobileVoice('info', 'speaker enrollment rejected', { reason, clipIndex })
      return { ok: false, reason, ...(clipIndex !== undefined && { clipIndex }) }
    }
    if (!isCurrent()) return { ok: false, reason: 'failed' }
    const createdAt = Date.now()
    const { embedding } = result
    // Offset and length are given because the embedding may be a view into a larger buffer, whose
    // other bytes would otherwise be encoded too.
    const text = encodeBase64(new Uint8Array(embedding.buffer, embedding.byteOffset, embedding.byteLength))
    const record = { version: 1, embedding: text, createdAt, modelSha256: speakerModelAsset('embedding').sha256 }
    try {
      await serializeSpeakerFilterStorage(accountKey, async () => {
        // Checked within the turn: an overtaken enrollment must neither replace a newer voice nor
        // bring back a deleted one.
        if (isCurrent()) await secureStore.setItem(speakerProfileKey(accountKey), JSON.stringify(record))
      })
    } catch {
      return { ok: false, reason: 'storage_unavailable' }
    }
    // The write may have been skipped or overtaken while it waited. Memory follows storage only if
    // this enrollment is still the latest.
    if (!isCurrent()) return { ok: false, reason: 'failed' }
    profile = { embedding, createdAt }
    set({ enrolled: true, enrolledAt: createdAt })
    return { ok: true }
  } catch (error) {
    logMobileVoice('warn', 'speaker enrollment failed', { reason: classifyMobileVoiceFailure(error) })
    return { ok: false, reason: 'failed' }
  }
}

export async function deleteMobileSpeakerProfile(): Promise<void> {
  const asked = owner
  if (!asked.accountKey) return
  // Raised before the removal is queued, so an enrollment in progress finds itself stale when its
  // turn to write comes.
  const generation = ++profileGeneration
  await serializeSpeakerFilterStorage(asked.accountKey, () =>
    secureStore.removeItem(speakerProfileKey(asked.accountKey)),
  )
  // A newer enrollment now owns the profile in memory. If the removal fails, this point is not
  // reached and the voice stays enrolled.
  if (!isMobileAuthOwnerCurrent(asked) || generation !== profileGeneration) return
  profile = null
  set({ enrolled: false, enrolledAt: undefined })
}

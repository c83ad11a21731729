/*
 * Builds the objects sent to a realtime recognition service and reduces its replies to a small
 * union of message kinds. The builders return plain objects, so turning them into text is left to
 * the caller. The profile picks between two dialects: 'openai-transcription-manual' gets a nested
 * session without event ids, and every other value gets a flat session with server-side turn
 * detection. In the other direction, readServiceMessage narrows untyped data step by step, so a
 * caller that gets a message can rely on its fields.
 */
import { asRecord, parseJson, readText } from '@/lib/read-record'
import { TURN_SILENCE_MS } from './kept-audio'

const LANGUAGES: Record<string, string> = {
  ...{ chinese: 'zh', mandarin: 'zh', 'simplified chinese': 'zh', 'traditional chinese': 'zh' },
  ...{ cantonese: 'yue', english: 'en', japanese: 'ja', korean: 'ko' },
}

/**
 * The table is tried first, then a leading code of two or three letters: 'zh-CN' is lowercased and
 * gives 'zh', 'english' gives 'en'. A longer name outside the table, such as 'german', gives
 * undefined, because a hyphen, an underscore or the end must follow the code. Undefined leaves the
 * language out of the session.
 */
function languageCode(sourceLanguage: string): string | undefined {
  const language = sourceLanguage.trim().toLowerCase()
  if (language === '' || language === 'auto') return undefined
  return LANGUAGES[language] ?? /^([a-z]{2,3})(?:[-_]|$)/.exec(language)?.[1]
}

const eventId = (prefix: string) => `${prefix}_${Date.now()}_${Math.random().toString(16).slice(2)}`

export function buildSessionUpdateMessage(model: string, sourceLanguage: string, sampleRate: number, profile: string) {
  const language = languageCode(sourceLanguage)
  // Null turn detection means the service does not cut turns by itself, so in this profile a turn
  // ends with commitMessage.
  if (profile === 'openai-transcription-manual')
    return {
      type: 'session.update',
      session: {
        type: 'transcription',
        audio: {
          input: {
            format: { type: 'audio/pcm', rate: sampleRate },
            transcription: { model, ...(language && { language }) },
            turn_detection: null,
          },
        },
      },
    }
  return {
    event_id: eventId('session_update'),
    type: 'session.update',
    session: {
      modalities: ['text'],
      input_audio_format: 'pcm',
      sample_rate: sampleRate,
      input_audio_transcription: { ...(language && { language }) },
      turn_detection: { type: 'server_vad', threshold: 0, silence_duration_ms: TURN_SILENCE_MS },
    },
  }
}

export const appendMessage = (audio: string, profile: string) =>
  profile === 'openai-transcription-manual'
    ? { type: 'input_audio_buffer.append', audio }
    : { event_id: eventId('append'), type: 'input_audio_buffer.append', audio }
export const finishMessage = () => ({ event_id: eventId('finish'), type: 'session.finish' })
export const commitMessage = () => ({ type: 'input_audio_buffer.commit' })

export type ServiceMessage =
  | { type: 'updated' | 'finished' }
  | { type: 'committed'; itemId: string | null }
  | { type: 'delta' | 'text' | 'completed'; itemId: string; text: string }
  | { type: 'failed'; message: string }

const ITEM = 'conversation.item.input_audio_transcription.'

/** Null for everything that says nothing to us. */
export function readServiceMessage(data: unknown): ServiceMessage | null {
  const event = typeof data === 'string' ? asRecord(parseJson(data)) : null
  const itemId = readText(event?.item_id) ?? null
  // Text without an item id is dropped, since it could not be assigned to a sentence. An empty
  // string still counts as text.
  const item = (type: 'delta' | 'text' | 'completed', text: unknown): ServiceMessage | null =>
    itemId !== null && typeof text === 'string' ? { type, itemId, text } : null
  switch (event?.type) {
    case 'session.updated':
      return { type: 'updated' }
    case 'session.finished':
      return { type: 'finished' }
    case 'input_audio_buffer.committed':
      return { type: 'committed', itemId }
    case `${ITEM}delta`:
      return item('delta', event.delta)
    case `${ITEM}text`:
      // The stash is a tail that follows the text: 'hello' with the stash ' wor' is passed on as
      // 'hello wor'.
      return typeof event.text === 'string'
        ? item('text', event.text + (typeof event.stash === 'string' ? event.stash : ''))
        : null
    case `${ITEM}completed`:
      return item('completed', typeof event.transcript === 'string' ? event.transcript : event.text)
    case `${ITEM}failed`:
    case 'error':
      return { type: 'failed', message: readText(asRecord(event.error)?.message) ?? '' }
    default:
      return null
  }
}

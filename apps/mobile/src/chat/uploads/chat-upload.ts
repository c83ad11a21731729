/*
 * Uploads a file for a room in three requests: one creates a media record, the next puts the bytes
 * at the address it returned, and the last completes the record. The outcome of each passes the
 * same check, so a changed owner or an aborted signal stops the run before the next request and
 * before an attachment is returned.
 */
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readInteger } from '@/lib/read-record'
import { effectiveUploadMimeType } from '@/sessions/outbox/attachments/attachment-kinds'
import { chatHttpsUrl, chatId } from '../client/chat-checks'
import type { ChatRequest } from '../client/chat-service'

const MAX_BYTES = 104_857_600

export interface ChatUploadSource {
  name: string
  mimeType?: string | null
  size: number
  uri: string
}
/** A file that a message may carry. */
export interface ChatAttachment {
  id: string
  name: string
  category: 'image' | 'file'
  mimeType: string
  size: number
  path: ''
  ext: string
}
export interface ChatUploadOptions {
  request: ChatRequest
  current(): boolean
  operationId(): string
  put(url: string, uri: string, contentType: string, signal?: AbortSignal): Promise<void>
}

/** Brings a file into a room: named first, then sent, then sealed. */
export function createChatServerUpload({ request, current, operationId, put }: ChatUploadOptions) {
  return async (roomId: string, source: ChatUploadSource, signal?: AbortSignal): Promise<ChatAttachment> => {
    // Checks after waiting, so a running request isn't cut short here and its result is dropped
    // instead. Only the put gets the signal itself.
    const step = async <Result>(work: Promise<Result>): Promise<Result> => {
      const result = await work
      check()
      return result
    }
    const check = () => {
      if (!current()) throw new CodedError('OWNER_CHANGED')
      if (signal?.aborted) throw new CodedError('UPLOAD_CANCELLED')
    }
    check()
    const { name, size, uri } = source
    // An empty file counts as unavailable. The limit below is 100 MiB, and a file of exactly that
    // size passes.
    if (readInteger(size, 1) === null) throw new CodedError('ATTACHMENT_UNAVAILABLE')
    if (size > MAX_BYTES) throw new CodedError('ATTACHMENT_TOO_LARGE')
    const mimeType = effectiveUploadMimeType(source.mimeType)
    const path = `/conversations/${chatId(roomId)}/media`
    const body = { operationId: `media:${operationId()}`, name, type: mimeType, size }
    const created = asRecord(await step(request(path, 'POST', body)))
    const id = chatId(created?.id)
    await step(put(chatHttpsUrl(created?.uploadUrl), uri, mimeType, signal))
    // This id is derived from the media record, so completing the same record again would carry
    // the same operation id, while each creation asks for a new one.
    await step(request(`${path}/${id}/complete`, 'POST', { operationId: `seal:${id}` }))
    const category = mimeType.startsWith('image/') ? 'image' : 'file'
    return { id, name, category, mimeType, size, path: '', ext: extractRemoteFileExt(name) }
  }
}

import { encodeBase64 } from 'tamber-shared/base64'
import { digestOf } from 'tamber-shared/digest'
import { asRecord, readText } from 'tamber-shared/read-record'
import type { OpenRecord } from 'tamber-shared/records'
import { text, wholeNumber } from '../channels/arguments.ts'
import type { Desktop } from '../desktop.ts'
import { invalidRequest, unknownId } from '../refusal.ts'

const PIECE_BYTES = 49_152
const LOCAL = ['localhost', '127.0.0.1', '[::1]']

/** What a plugin has asked the phone to show. Nothing else of the computer is read on its behalf. */
function intentOf({ plugins }: Desktop, instanceKey: string, input: Record<string, unknown>): OpenRecord {
  const asked = plugins.pages.questionOf(plugins.pages.find(input.pageId, instanceKey), input.intentId)
  if (asked?.kind !== 'intent') throw unknownId('request')
  return asked.intent
}

function pieceOf(bytes: Uint8Array, offset: number, more: object): OpenRecord {
  const piece = bytes.subarray(offset, offset + PIECE_BYTES)
  const next = offset + piece.length
  return { base64: encodeBase64(piece), ...more, ...(next < bytes.length && { nextOffset: next }) }
}

/** A file of a server that runs on this computer, at the address that the plugin has named. */
export async function readPreview(
  desktop: Desktop,
  instanceKey: string,
  input: Record<string, unknown>,
): Promise<OpenRecord> {
  const { readLocalPage } = desktop.options
  const wanted = new URL(text(input.url, 'url'))
  const shown = new URL(readText(intentOf(desktop, instanceKey, input).url) ?? 'about:blank')
  if (!readLocalPage || wanted.origin !== shown.origin || !LOCAL.includes(wanted.hostname))
    throw invalidRequest('This address was not asked for')
  const { status, mime, bytes } = await readLocalPage(wanted.href)
  const revision = digestOf(bytes)
  return pieceOf(bytes, wholeNumber(input.offset, 'offset', 0, bytes.length), { status, mime, revision })
}

export async function readMedia(
  desktop: Desktop,
  instanceKey: string,
  input: Record<string, unknown>,
): Promise<OpenRecord> {
  const intent = asRecord(intentOf(desktop, instanceKey, input))
  const name = readText(intent?.path)?.replace('/media/', '') ?? ''
  if (!/^[0-9a-f]{64}\.[a-z0-9]+$/.test(name) || !desktop.blobs.has(name)) throw unknownId('file')
  const bytes = await desktop.files.disk.read(desktop.blobs.pathOf(name))
  const extension = name.split('.').at(-1) ?? ''
  const mime = `${readText(intent?.mediaKind)}/${extension === 'jpg' ? 'jpeg' : extension}`
  return pieceOf(bytes, wholeNumber(input.offset, 'offset', 0, bytes.length), { status: 200, mime })
}

import { isAttachmentOssRef, isPeerAttachmentRef } from 'tamber-shared/attachments'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { isDesktopLocalMediaUrl } from '@/files/transfers/media-urls'
import { extOfMime, imageMimeFromUrl } from '@/labels/remote-file-names'
import { parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { files } from '@/platform/files/files'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { MessageAttachment } from '../../presentation/messages/message-payload'
import { statMobileAttachmentFileSize } from './attachment-files'
import { imageMimeOfReference, readThumbEntries, SentThumbIndex } from './sent-thumb-index'

const STORAGE_KEY = 'zqt.sentAttachmentThumbs.v1'
const FOLDER = 'sent-attachment-thumbs'
const EXTENSIONS = ['jpg', 'jpeg', 'png', 'gif', 'webp']

const index = new SentThumbIndex()
const version = createStore(0)
const saveInOrder = createSerialQueue()
let loading: Promise<void> | null = null
/** Without a full index nothing may be saved or deleted: that would take the pictures that it does not name. */
let isComplete = false
let counter = 0

const changed = () => version.set((count) => count + 1)
subscribeMobileAuthOwner(changed)

const folder = () => (files.documentDirectory ? files.documentDirectory + FOLDER : null)
const uriOf = (file: string) => `${folder()}/${file}`

export function ensureSentAttachmentThumbsHydrated(): Promise<void> {
  loading ??= load().catch(() => undefined)
  return loading
}

async function load(): Promise<void> {
  try {
    const stored = await keyValueStore.getItem(STORAGE_KEY)
    const list = stored === null ? [] : parseJson(stored)
    for (const entry of readThumbEntries(list)) index.add(entry)
    isComplete = Array.isArray(list)
    if (isComplete) void removeUnnamed().catch(() => undefined)
  } finally {
    changed()
  }
}

async function removeUnnamed(): Promise<void> {
  const root = folder()
  if (!root) return
  const named = new Set(index.entries().map(({ file }) => file))
  for (const file of await files.list(root))
    if (!named.has(file) && !ownFiles.has(file)) await files.remove(uriOf(file))
}
/** Written in this run, perhaps after the removal has looked at the index: the next start decides about them. */
const ownFiles = new Set<string>()

function fileNameFor(reference: string, source: string, at: number): string {
  counter += 1
  const mimeType = imageMimeOfReference(reference)
  const own = /\.([a-z0-9]+)$/i.exec(source.split('?', 1)[0] as string)?.[1]?.toLowerCase()
  const fromSource = own && EXTENSIONS.includes(own) ? own : 'jpg'
  return `thumb-${at}-${counter}.${mimeType?.startsWith('image/') ? extOfMime(mimeType) : fromSource}`
}

/** Keeps a copy of a picture that was uploaded just now. Without one the picture is fetched back: no harm is done. */
export async function registerSentAttachmentThumb(
  reference: string,
  source: string,
  isActive: () => boolean = () => true,
): Promise<void> {
  const isKnownKind =
    isAttachmentOssRef(reference) || isPeerAttachmentRef(reference) || isDesktopLocalMediaUrl(reference)
  const owner = getMobileAuthOwner()
  const isCurrent = () => owner.accountKey !== '' && isMobileAuthOwnerCurrent(owner) && isActive()
  if (!isKnownKind || !source || !isCurrent()) return
  await ensureSentAttachmentThumbsHydrated()
  const root = folder()
  if (!isCurrent() || !root || index.has(owner.accountKey, reference)) return
  const at = Date.now()
  const file = fileNameFor(reference, source, at)
  ownFiles.add(file)
  try {
    await files.makeDirectory(root)
    await files.copy(source, uriOf(file))
    if (!isCurrent()) return void (await files.remove(uriOf(file)))
    index.add({ ossRef: reference, accountKey: owner.accountKey, file, at })
    if (isComplete) await saveInOrder(() => keyValueStore.setItem(STORAGE_KEY, JSON.stringify(index.entries())))
  } catch {
    // The next start removes what no entry names.
  } finally {
    changed()
  }
}

/** The picture that this phone kept of an image which it uploaded. */
export function getSentAttachmentThumbUri(reference: string | null | undefined): string | null {
  const { accountKey } = getMobileAuthOwner()
  if (!accountKey || !reference) return null
  void ensureSentAttachmentThumbsHydrated()
  const entry = folder() && index.find(accountKey, reference)
  return entry ? uriOf(entry.file) : null
}

/** The same, once it is certain that the file is there. */
export async function resolveSentAttachmentThumb(
  reference: string,
): Promise<{ uri: string; size: number; mimeType: string } | null> {
  const owner = getMobileAuthOwner()
  if (!owner.accountKey) return null
  await ensureSentAttachmentThumbsHydrated()
  const uri = isMobileAuthOwnerCurrent(owner) ? getSentAttachmentThumbUri(reference) : null
  const size = uri ? await statMobileAttachmentFileSize(uri) : 0
  if (!uri || size <= 0 || !isMobileAuthOwnerCurrent(owner)) return null
  const mimeType = imageMimeOfReference(reference) ?? imageMimeFromUrl(uri)
  return mimeType?.startsWith('image/') ? { uri, size, mimeType } : null
}

/** An uploaded image as this phone still holds it, in place of the reference by which others fetch it. */
export function applySentAttachmentThumbOverlay(attachment: MessageAttachment): MessageAttachment {
  const uri = attachment.kind === 'image' && !attachment.previewable ? getSentAttachmentThumbUri(attachment.uri) : null
  return uri ? { ...attachment, uri, previewable: true } : attachment
}

export const subscribeSentAttachmentThumbs = version.subscribe

export const getSentAttachmentThumbsVersion = version.get

export const useSentAttachmentThumbsVersion = (): number => useStore(version)

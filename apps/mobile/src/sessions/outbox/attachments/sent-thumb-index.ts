/*
 * Finds the phone's own copy of a sent picture by the reference in the message or, if that has
 * changed, by the content digest that the reference carries. Stored entries are checked while they
 * are read and then added one by one, which fills both maps. Lookups are separated by account.
 */
import { isPeerAttachmentRef, parseAttachmentOssRef, parsePeerAttachmentRef } from 'tamber-shared/attachments'
import { imageMimeFromUrl } from '@/labels/remote-file-names'
import { asRecord, readFitting, readName, readNumber } from '@/lib/read-record'

/** A picture that this phone uploaded, and its own copy of it. */
export interface SentAttachmentThumbEntry {
  /** As the message carries it. */
  ossRef: string
  accountKey: string
  file: string
  at: number
}

export const readThumbEntries = (value: unknown): SentAttachmentThumbEntry[] =>
  readFitting(value, (entry) => {
    const record = asRecord(entry)
    const ossRef = readName(record?.ossRef)
    const accountKey = readName(record?.accountKey)
    const file = readName(record?.file)
    const at = readNumber(record?.at)
    // `at` is compared with null because 0 is a valid number, while the three texts must not be
    // empty.
    return ossRef && accountKey && file && at !== null ? { ossRef, accountKey, file, at } : null
  })

const referenceOf = (reference: string) =>
  isPeerAttachmentRef(reference) ? parsePeerAttachmentRef(reference) : parseAttachmentOssRef(reference)

/** The same picture may come back under another address; its content names it. */
const digestOfReference = (reference: string): string | null =>
  /^zephyn-media:\/\/blobs\/([0-9a-f]{64})\.[a-z0-9]+$/.exec(reference)?.[1] ?? referenceOf(reference)?.sha256 ?? null

export const imageMimeOfReference = (reference: string): string | null =>
  referenceOf(reference)?.mimeType ?? imageMimeFromUrl(reference)

/**
 * The account is part of the key, so one account never finds the pictures of another.
 */
const pairOf = (accountKey: string, name: string) => JSON.stringify([accountKey, name])

export class SentThumbIndex {
  private readonly byReference = new Map<string, SentAttachmentThumbEntry>()
  private readonly byDigest = new Map<string, SentAttachmentThumbEntry>()

  /** The first picture of a reference stays. */
  add(entry: SentAttachmentThumbEntry): void {
    const key = pairOf(entry.accountKey, entry.ossRef)
    if (this.byReference.has(key)) return
    this.byReference.set(key, entry)
    const digest = digestOfReference(entry.ossRef)
    // Here the latest picture wins, unlike above: two references with one digest keep an entry
    // each, and the digest leads to the second.
    if (digest) this.byDigest.set(pairOf(entry.accountKey, digest), entry)
  }
  has(accountKey: string, reference: string): boolean {
    // Looks at the exact reference only, so known content under a new reference still counts as
    // new.
    return this.byReference.has(pairOf(accountKey, reference))
  }
  find(accountKey: string, reference: string): SentAttachmentThumbEntry | null {
    const found = this.byReference.get(pairOf(accountKey, reference))
    if (found) return found
    // Reached when the reference itself is unknown; one without a digest then gives null.
    const digest = digestOfReference(reference)
    return (digest && this.byDigest.get(pairOf(accountKey, digest))) || null
  }
  entries(): SentAttachmentThumbEntry[] {
    // The reference map holds each added entry, so saving these is enough to rebuild the digest
    // map.
    return [...this.byReference.values()]
  }
}

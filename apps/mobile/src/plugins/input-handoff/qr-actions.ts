/*
 * Carries out what a user can do with a code that was read: open its link, copy its text or share
 * its picture. Each action resolves to true or false instead of rejecting, so a caller can turn
 * the result into a notice without a catch. Sharing goes through a cache folder, which is emptied
 * before a new picture is written, after a failure, and some time after a success.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import {
  type InputHandoffPicture,
  type InputHandoffQr,
  inputHandoffQrLink,
} from 'tamber-shared/plugin-channel/input-handoff'
import { systemClock } from '@/lib/clock'
import { clipboard } from '@/platform/device/clipboard'
import { openUrl } from '@/platform/device/links'
import { files } from '@/platform/files/files'
import { shareFile } from '@/platform/files/share-sheet'

const FOLDER = `${files.cacheDirectory}input-handoff-qr`
/**
 * Two minutes, counted from when the share call resolves: the app that received the file may still
 * be reading it then.
 */
const KEPT_MS = 120_000
/**
 * Turns a promise into its success as a boolean; the reason for a failure is dropped.
 */
const done = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )

export async function openInputHandoffQrLink(qr: InputHandoffQr | undefined): Promise<boolean> {
  const link = inputHandoffQrLink(qr)
  // A missing code or one without a link gives false without trying to open anything.
  return link !== null && done(openUrl(link.url))
}
export const copyInputHandoffQr = (qr: InputHandoffQr): Promise<boolean> => done(clipboard.setText(qr.text))

/**
 * A failed removal is swallowed, so that cleaning up can't turn a share into an error.
 */
const empty = () => files.remove(FOLDER).catch(() => undefined)

/** The picture lies in the cache only as long as another app may need it. */
export async function shareInputHandoffQr({ data }: InputHandoffPicture): Promise<boolean> {
  await empty()
  const path = `${FOLDER}/qr-${Date.now().toString(36)}.jpg`
  try {
    await files.writeBytes(path, decodeBase64(data) ?? new Uint8Array())
    await shareFile(path, { mimeType: 'image/jpeg' })
    systemClock.setTimeout(() => void empty(), KEPT_MS)
    return true
  } catch {
    await empty()
    return false
  }
}

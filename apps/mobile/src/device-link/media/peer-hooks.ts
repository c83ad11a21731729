/*
 * Hands calls to functions that are installed while the app runs. Five module-level slots each
 * hold one function or nothing; the exported install functions fill them, and the other exported
 * functions read them anew at each call, so the order of importing does not matter. An empty slot
 * gives null, or false for the upload probe, and makes a reset do nothing.
 */
import type { FilePeerRange } from 'tamber-shared/file-peer/file-peer-messages'
import type { InvokeResult } from '../client/client-types'
import type { RemoteMediaResult } from './remote-media'

/** The road past the relay for files and calls. Whoever runs it installs itself here; without it, each try gives null. */
function createHook<Hook extends (...args: never[]) => unknown>() {
  let installed: Hook | null = null
  return {
    get: () => installed,
    install(hook: Hook): () => void {
      // A second install takes the slot over at once; hooks are not chained.
      installed = hook
      return () => {
        // With A installed and then B, the function returned for A finds B here and leaves it in
        // place.
        if (installed === hook) installed = null
      }
    },
  }
}

export type PeerInvoke = (deviceId: string, channel: string, args: unknown[]) => Promise<InvokeResult | null>
/** Bytes that go to the computer past the object storage. */
export interface PeerUploadFile {
  size: number
  sha256: string
  mimeType: string
  originalName: string
}
/** Resolves to a reference to the file on the computer. */
export type PeerUpload = (
  deviceId: string,
  path: string,
  file: PeerUploadFile,
  signal?: AbortSignal,
) => Promise<string | null>
/** What the computer said about a file that it is asked for. */
export interface PeerFileDescription {
  size: number
  mimeType: string
  version?: string
  skipCache?: boolean
}
export type FileProgress = (written: number, total: number) => void
export type PeerFileDownload = (
  deviceId: string,
  url: string,
  signal?: AbortSignal,
  trace?: number,
  file?: PeerFileDescription,
  onProgress?: FileProgress,
  range?: FilePeerRange,
) => Promise<RemoteMediaResult | null>

const invokeHook = createHook<PeerInvoke>()
const resetHook = createHook<(deviceId: string) => void>()
const uploadHook = createHook<PeerUpload>()
const uploadProbe = createHook<(deviceId: string, size: number) => Promise<boolean>>()
const downloadHook = createHook<PeerFileDownload>()

export const installPeerInvoke = invokeHook.install
export const installPeerReset = resetHook.install
export const installPeerUpload = uploadHook.install
export const installPeerUploadProbe = uploadProbe.install
export const installPeerFileDownload = downloadHook.install

/**
 * No hook and a hook that resolves to null look the same to the caller, but a rejection passes
 * through.
 */
export const tryMobilePeerInvoke: PeerInvoke = async (...call) => (await invokeHook.get()?.(...call)) ?? null

export function resetMobilePeer(deviceId: string): void {
  resetHook.get()?.(deviceId)
}

export async function canMobilePeerUpload(deviceId: string, size: number): Promise<boolean> {
  try {
    return (await uploadProbe.get()?.(deviceId, size)) ?? false
  } catch {
    // A probe that fails counts as a no, so callers need no catch of their own.
    return false
  }
}
export const tryMobilePeerUpload: PeerUpload = async (...upload) => (await uploadHook.get()?.(...upload)) ?? null

export const tryMobilePeerFile: PeerFileDownload = async (...download) =>
  (await downloadHook.get()?.(...download)) ?? null
/**
 * The three undefined values fill trace, file and onProgress, which puts range in its seventh
 * place.
 */
export const tryMobilePeerFileRange = (deviceId: string, url: string, range: FilePeerRange, signal?: AbortSignal) =>
  tryMobilePeerFile(deviceId, url, signal, undefined, undefined, undefined, range)

/**
 * The phone's clipboard with everything that was copied, as JSON text of `ClipboardContent`. Fails with an error that
 * has a `code`: "CLIPBOARD_EMPTY", "CLIPBOARD_CHANGED", or one that names a missing permission.
 */
export interface RemotePresentation {
  /** Another text after every copy. */
  clipboardVersion(): Promise<string>
  readClipboard(): Promise<string>
  /** Writes only over the clipboard of that version, and gives the new one. */
  syncClipboard(content: string, version: string): Promise<string>
  writeClipboard(content: string): Promise<void>
}

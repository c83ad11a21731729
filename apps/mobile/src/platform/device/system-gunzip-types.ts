/** The text that was packed, or null when it is longer than it may be. */
export type SystemGunzip = (packed: Uint8Array<ArrayBuffer>, maxBytes: number) => Promise<string | null>

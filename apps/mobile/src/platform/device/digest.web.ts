type Digest = (bytes: Uint8Array<ArrayBuffer>) => Promise<Uint8Array>

/** Pages that came without encryption don't get the browser's. */
export const platformSha256: Digest | undefined =
  crypto.subtle && (async (bytes) => new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))

/** The first frame of a film, as a data URI. */
export type VideoCover = (
  url: string,
  signal: AbortSignal,
) => Promise<{ uri: string; width: number; height: number } | null>

export const COVER_SIDE = 1_024
export const COVER_QUALITY = 0.85

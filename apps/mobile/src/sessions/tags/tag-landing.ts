export const TAG_ROW_HEIGHT = 44
/** This near to an end of the list, a carried tag makes it scroll. */
const EDGE = 40
const SCROLL_STEP = 6

/** Where a tag lands that has been carried this far. */
export function tagLandingIndex(from: number, moved: number, count: number): number {
  'worklet'
  return Math.min(Math.max(Math.round(from + moved / TAG_ROW_HEIGHT), 0), count - 1)
}

export const nextTagScroll = (offset: number, finger: number, top: number, height: number, count: number): number => {
  const step = finger < top + EDGE ? -SCROLL_STEP : finger > top + height - EDGE ? SCROLL_STEP : 0
  // A short list has nowhere to go.
  const end = Math.max(0, count * TAG_ROW_HEIGHT - height)
  return step === 0 ? offset : Math.min(Math.max(offset + step, 0), end)
}

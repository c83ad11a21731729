/** How far, of the way, a drag must have come to count when it ends; or how fast it must be, in points a second. */
const OPEN = { fraction: 0.35, velocity: 600 }
const CLOSE = { fraction: 0.3, velocity: -600 }
const STRETCH_LIMIT = 48

const limit = (value: number) => {
  'worklet'
  return Math.max(0, Math.min(1, value))
}

/** How open a pull has the drawer. */
export function pulledProgress(translationX: number, span: number): number {
  'worklet'
  return limit(translationX / span)
}

export function pullOpens(translationX: number, velocityX: number, span: number): boolean {
  'worklet'
  return pulledProgress(translationX, span) > OPEN.fraction || velocityX > OPEN.velocity
}

export function dragCloses(progress: number, translationX: number, velocityX: number, width: number): boolean {
  'worklet'
  return (progress - 1) * width + Math.min(0, translationX) < -(width * CLOSE.fraction) || velocityX < CLOSE.velocity
}

export function draggedProgress(progress: number, dragX: number, width: number): number {
  'worklet'
  return limit(progress + dragX / width)
}

/** What follows a finger beyond its bounds lags behind, ever more. */
export function rubberBand(distance: number): number {
  'worklet'
  const reached = 1 - 1 / ((Math.abs(distance) * 0.55) / STRETCH_LIMIT + 1)
  return Math.sign(distance) * STRETCH_LIMIT * reached
}

/** Far enough, or a flick in the direction in which the card already is. */
export function swipeDismisses(offset: number, velocity: number, width: number): boolean {
  'worklet'
  const distance = Math.abs(offset)
  const isFlick = distance > 24 && Math.abs(velocity) > 550 && Math.sign(velocity) === Math.sign(offset)
  return distance > Math.min(90, width / 4) || isFlick
}

import type { LogoPath } from './provider-logo-paths'

export const QUENMAR_MARK_VIEW_BOX = '0 0 64 64'

const GLYPH =
  'M12 5A7 7 0 1 1 12 19 7 7 0 0 1 12 5ZM12 7.7A4.3 4.3 0 1 0 12 16.3 4.3 4.3 0 0 0 12 7.7ZM17.87 15.81A7 7 0 0 1 15.81 17.87L17.01 19.07 19.07 17.01Z'

/** A petal on the vertical axis, pointed at both ends. */
const petal = (top: number, bottom: number, width: number) => {
  const middle = (top + bottom) / 2
  return `M32 ${top}Q${32 + width} ${middle} 32 ${bottom}Q${32 - width} ${middle} 32 ${top}Z`
}

/** The edition's mark: its letter in two rings of petals, fewer of them where it is small. */
export function getQuenmarMarkPaths(size: number): LogoPath[] {
  const isCompact = size <= 24
  const count = size < 18 ? 12 : isCompact ? 16 : 24
  const step = 360 / count
  const ring = (d: string, turn: number): LogoPath[] =>
    Array.from({ length: count }, (_, index) => ({ d, transform: `rotate(${index * step + turn} 32 32)` }))
  return [
    ...ring(isCompact ? petal(1, 7.5, 5) : petal(1, 5.8, 3.4), 0),
    ...ring(isCompact ? petal(10.5, 17, 4) : petal(7.7, 13.9, 3), step / 2),
    {
      d: GLYPH,
      fillRule: 'evenodd',
      transform: isCompact ? 'translate(10 10.2) scale(1.8)' : 'translate(3.2 3.4) scale(2.35)',
    },
  ]
}

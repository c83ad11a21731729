/*
 * Turns bubbles, text and vector drawings that already have their places into SVG elements. A
 * bubble paints its background first, then rectangles, vectors and text, so that the text ends up
 * on top. Vectors marked as overlay are left out of the bubble; the caller draws them with the
 * same vector view after the pictures. Clip paths are found by their id, so each vector in one
 * drawing needs a name of its own.
 */
import {
  Circle,
  ClipPath,
  Defs,
  Ellipse,
  G,
  Line,
  Path,
  Polygon,
  Polyline,
  Rect,
  Text as SvgText,
  TSpan,
} from 'react-native-svg'
import { withKeys } from '@/lib/with-keys'
import { drawnFonts } from '@/platform/screen/drawing'
import { radius } from '@/theme/tokens'
import type { RichVectorShape } from '../../rich-text/rich-answers/rich-answer-style'
import type { ShareBubble } from '../layout/picture-layout'
import type { ShareTextBlock, ShareVectorItem } from '../layout/shapes'
import { CONVERSATION_SHARE_HAIRLINE } from '../layout/share-geometry'
import { type JoinedText, joinTextBlocks } from './joined-text'

/** Drawings swallow blanks that follow each other, and lines without a letter. */
const drawnLine = (line: string) => line.replaceAll(' ', '\u00a0') || '\u00a0'

const lookOf = ({ bold, italic, monospace, decoration, color, fontSize }: ShareTextBlock) => ({
  fill: color,
  fontSize,
  fontFamily: monospace ? drawnFonts.code : drawnFonts.text,
  fontStyle: italic ? ('italic' as const) : ('normal' as const),
  fontWeight: bold ? ('bold' as const) : ('normal' as const),
  ...(decoration && { textDecoration: decoration }),
})

/**
 * A block that stands alone may have several lines. Each goes back to the same x and moves down by
 * one line height: with y 12 and a line height of 16 the baselines are 12, 28 and 44.
 */
function JoinedTextView({ blocks }: { blocks: JoinedText }) {
  const [first] = blocks
  if (blocks.length === 1) {
    return (
      <SvgText {...lookOf(first)} x={first.x} y={first.y}>
        {withKeys(first.lines, () => 'line').map(({ key, item }, at) => (
          <TSpan key={key} x={first.x} dy={at === 0 ? 0 : first.lineHeight}>
            {drawnLine(item)}
          </TSpan>
        ))}
      </SvgText>
    )
  }
  // Joined blocks have one line each, and only the first gives a position. The others follow where
  // the renderer's own letters end, so estimated widths open no gaps between words.
  return (
    <SvgText x={first.x} y={first.y}>
      {withKeys(blocks, () => 'run').map(({ key, item }) => (
        <TSpan key={key} {...lookOf(item)}>
          {drawnLine(item.lines[0] ?? '')}
        </TSpan>
      ))}
    </SvgText>
  )
}

/** `clipPrefix` makes the names in the drawing unique. */
export function SvgBubbleView({ bubble, clipPrefix }: { bubble: ShareBubble; clipPrefix: string }) {
  const { x, y, width, height, fill, stroke, textBlocks, rectangles = [], vectors = [] } = bubble
  return (
    <G>
      {fill || stroke ? (
        <Rect
          {...{ x, y, width, height }}
          fill={fill ?? 'none'}
          rx={radius.control}
          stroke={stroke}
          strokeWidth={stroke ? CONVERSATION_SHARE_HAIRLINE : undefined}
        />
      ) : null}
      {withKeys(rectangles, () => 'rectangle').map(({ key, item }) => (
        <Rect key={key} {...item} strokeWidth={1} />
      ))}
      {withKeys(vectors, () => 'vector').map(({ key, item }, at) =>
        item.overlay ? null : <ShareVectorView key={key} item={item} clipId={`${clipPrefix}-vector-${at}`} />,
      )}
      {withKeys(joinTextBlocks(textBlocks), () => 'text').map(({ key, item }) => (
        <JoinedTextView key={key} blocks={item} />
      ))}
    </G>
  )
}

/**
 * Fits the view box into the item's box without distortion and centres it. A view box of 8 by 4 in
 * a box of 100 by 40 gets the scale min(12.5, 10) = 10, is 80 wide and moves 10 to the right.
 */
export function ShareVectorView({ item, clipId }: { item: ShareVectorItem; clipId: string }) {
  const { x, y, width, height, color, vector } = item
  // Expects numbers with single spaces between them; those that are missing fall back to a unit
  // box at the origin.
  const [left = 0, top = 0, boxWidth = 1, boxHeight = 1] = vector.viewBox.split(' ').map(Number)
  const scale = Math.min(width / boxWidth, height / boxHeight)
  // Subtracting the scaled origin brings a view box that doesn't begin at 0 back to the corner: a
  // left of -4 at scale 10 adds 40.
  const shiftX = x + (width - boxWidth * scale) / 2 - left * scale
  const shiftY = y + (height - boxHeight * scale) / 2 - top * scale
  // The clip sits outside the transformed group, so its rectangle is given in the coordinates of
  // the picture and not in those of the view box.
  return (
    <G>
      <Defs>
        <ClipPath id={clipId}>
          <Rect {...{ x, y, width, height }} />
        </ClipPath>
      </Defs>
      <G clipPath={`url(#${clipId})`}>
        <G transform={`translate(${shiftX} ${shiftY}) scale(${scale})`} fill={color}>
          {withKeys(vector.shapes, ({ type }) => type).map(({ key, item: shape }) => (
            <VectorShape key={key} shape={shape} />
          ))}
        </G>
      </G>
    </G>
  )
}

const SHAPES = {
  ...{ path: Path, rect: Rect, circle: Circle, ellipse: Ellipse },
  ...{ line: Line, polyline: Polyline, polygon: Polygon },
}

/**
 * Shapes inherit the item's colour from the group around them unless their own props set a fill.
 * Text is handled apart because its content is a child, not a prop.
 */
function VectorShape({ shape }: { shape: RichVectorShape }) {
  if (shape.type === 'text') {
    return (
      <SvgText fontFamily={drawnFonts.text} {...shape.props}>
        {shape.text}
      </SvgText>
    )
  }
  // The cast only quiets the compiler about the union of props; the component is still the one for
  // this type.
  const Shape = SHAPES[shape.type] as typeof Path
  return <Shape {...shape.props} />
}

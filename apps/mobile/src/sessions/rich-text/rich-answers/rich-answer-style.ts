/*
 * Turns the loosely typed props of a node into styles and vector shapes that hold listed members
 * with checked values. Two maps pair each accepted member name with a reader, and readMembers runs
 * a record through one of them, dropping whatever its reader answers with undefined.
 * richVisualStyle then completes borders from the palette, and richVector adds a checked view box
 * and shape types. Colours pass through as role names and come out as palette entries, so without
 * a palette they are left out.
 */
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import type { RichNode } from './rich-answer-nodes'

/** The only colours that an answer can name. */
export const RICH_COLOR_ROLES = ['primary', 'secondary', 'tertiary', 'success', 'warning', 'danger'] as const
export type RichColorRole = (typeof RICH_COLOR_ROLES)[number]
export type RichPalette = Readonly<Record<RichColorRole | 'border', string>>
export type RichStyle = Record<string, string | number>

/** What a member becomes, or undefined when it is not accepted. */
type Reader = (value: unknown, palette?: RichPalette) => string | number | undefined

/**
 * The list is checked before the palette is indexed, so an inherited name such as 'constructor'
 * gives undefined and not a function.
 */
export function richColor(value: unknown, palette: RichPalette): string | undefined {
  return RICH_COLOR_ROLES.includes(value as RichColorRole) ? palette[value as RichColorRole] : undefined
}

const finite: Reader = (value) => (Number.isFinite(value) ? (value as number) : undefined)
/**
 * Compares as text and returns the text, so a font weight given as the number 700 is accepted and
 * comes out as '700'.
 */
const oneOf =
  (...texts: string[]): Reader =>
  (value) => {
    const text = typeof value === 'string' || typeof value === 'number' ? String(value) : ''
    return texts.includes(text) ? text : undefined
  }
const matching =
  (pattern: RegExp): Reader =>
  (value) =>
    typeof value === 'string' && pattern.test(value) ? value : undefined
/**
 * A finite number passes as it is, 0 included since ?? falls through on undefined alone. Text must
 * be auto or a percentage such as '50%' or '12.5%'; '5px' and '-5%' are refused.
 */
const dimension: Reader = (value) => finite(value) ?? matching(/^(?:auto|[0-9]+(?:\.[0-9]+)?%)$/)(value)
const color: Reader = (value, palette) => (palette ? richColor(value, palette) : undefined)
/**
 * 'none' is let through ahead of the palette lookup because it is no role, yet a shape needs it to
 * switch off its fill or stroke.
 */
const paint: Reader = (value, palette) => (value === 'none' ? value : color(value, palette))
const weight = oneOf('100', '200', '300', '400', '500', '600', '700', '800', '900', 'normal', 'bold')

const readers = (read: Reader, ...names: string[]): [string, Reader][] => names.map((name) => [name, read])

/**
 * A Map finds own entries only, so a member called 'constructor' has no reader, which a plain
 * object would have inherited. The reader for borderWidth answers 1 for every positive number, so
 * 3 and 0.5 both give 1.
 */
const STYLE_READERS = new Map<string, Reader>([
  ['color', color],
  ['borderWidth', (value) => (typeof value === 'number' && value > 0 ? 1 : undefined)],
  ...readers(dimension, 'width', 'maxWidth', 'minWidth', 'height', 'minHeight', 'maxHeight'),
  ...readers(finite, 'padding', 'paddingTop', 'paddingRight', 'paddingBottom', 'paddingLeft', 'marginTop'),
  ...readers(finite, 'marginBottom', 'gap', 'borderRadius', 'fontSize', 'lineHeight', 'letterSpacing'),
  ...readers(finite, 'flexGrow', 'flexShrink'),
  ['fontWeight', weight],
  ['fontFamily', matching(/^[A-Za-z0-9_ ,'-]{1,120}$/)],
  ['opacity', (value) => (Number.isFinite(value) ? Math.min(1, Math.max(0, value as number)) : undefined)],
  ['textAlign', oneOf('left', 'center', 'right', 'justify')],
  ['fontStyle', oneOf('normal', 'italic')],
  ['alignItems', oneOf('flex-start', 'center', 'flex-end', 'stretch')],
  ['justifyContent', oneOf('flex-start', 'center', 'flex-end', 'space-between', 'space-around', 'space-evenly')],
  ['flexDirection', oneOf('row', 'column', 'row-reverse', 'column-reverse')],
  ['flexWrap', oneOf('wrap', 'nowrap')],
  ['textDecorationLine', oneOf('none', 'underline', 'line-through')],
  ['borderStyle', oneOf('solid', 'dashed', 'dotted')],
])

const NUMBERS = /^[0-9.,+eE\s-]*$/
const SHAPE_READERS = new Map<string, Reader>([
  ...readers(finite, 'x', 'y', 'x1', 'y1', 'x2', 'y2', 'width', 'height', 'rx', 'ry', 'cx', 'cy', 'r', 'strokeWidth'),
  ...readers(finite, 'opacity', 'fillOpacity', 'strokeOpacity', 'fontSize', 'letterSpacing'),
  ...readers(paint, 'fill', 'stroke'),
  ['d', matching(/^[MmZzLlHhVvCcSsQqTtAa0-9.,+eE\s-]*$/)],
  ...readers(matching(NUMBERS), 'points', 'strokeDasharray'),
  ['transform', matching(/^(?:(?:translate|scale|rotate|matrix|skewX|skewY)\([0-9.,+eE\s-]*\)\s*)+$/)],
  ['textAnchor', oneOf('start', 'middle', 'end')],
  ['fontWeight', weight],
  ['strokeLinecap', oneOf('butt', 'round', 'square')],
  ['strokeLinejoin', oneOf('miter', 'round', 'bevel')],
])

/**
 * Names are written to the result only after the map has recognised them, which keeps a member
 * such as '__proto__' from being assigned. Members keep the order of the record.
 */
function readMembers(record: UnknownRecord, known: Map<string, Reader>, palette?: RichPalette): RichStyle {
  const result: RichStyle = {}
  for (const [name, value] of Object.entries(record)) {
    const read = known.get(name)?.(value, palette)
    if (read !== undefined) result[name] = read
  }
  return result
}

/** The style of a node: listed members with listed values, colours from the palette and thin borders only. */
export function richVisualStyle(node: RichNode, palette?: RichPalette): RichStyle {
  const style = readMembers(asRecord(node.props.style) ?? {}, STYLE_READERS, palette)
  if (!palette || (style.borderWidth === undefined && style.borderStyle === undefined)) return style
  // The order of the spread matters: a borderStyle in the style replaces 'solid', while the width
  // and colour after it override what the style holds. A style with just borderStyle 'dashed'
  // therefore still gets width 1 and the palette's border colour.
  return { borderStyle: 'solid', ...style, borderWidth: 1, borderColor: palette.border }
}

const SHAPES = ['path', 'rect', 'circle', 'ellipse', 'line', 'polyline', 'polygon', 'text'] as const
const MAX_SHAPES = 2_048
const DEFAULT_VIEW_BOX = '0 0 640 360'

export interface RichVectorShape {
  type: (typeof SHAPES)[number]
  props: RichStyle
  text?: string
}

export interface RichVectorDrawing {
  viewBox: string
  shapes: RichVectorShape[]
}

/**
 * The list is cut before it is filtered, so unknown entries among the first 2048 use up places.
 * Anything that is no record or has no listed type is skipped without affecting its neighbours.
 */
export function richVector(node: RichNode, palette: RichPalette): RichVectorDrawing {
  const { shapes } = node.props
  return {
    viewBox: readViewBox(node.props.viewBox),
    shapes: (Array.isArray(shapes) ? shapes.slice(0, MAX_SHAPES) : []).flatMap((item) => {
      const record = asRecord(item)
      const type = SHAPES.find((shape) => shape === record?.type)
      if (!record || !type) return []
      const props = readMembers(record, SHAPE_READERS, palette)
      return [type === 'text' ? { type, props, text: shapeText(record.text) } : { type, props }]
    }),
  }
}

/**
 * Objects and arrays become empty text, since String can throw on an object whose own toString is
 * not a function. Numbers and booleans are written out, so 5 becomes '5'.
 */
const shapeText = (text: unknown): string =>
  text === undefined || text === null || typeof text === 'object' ? '' : String(text)

/**
 * Accepts four numbers as a list or as text parted by spaces or commas: '0,0,10,20' gives '0 0 10
 * 20'. An empty part is made NaN because Number('') is 0 and would pass as a coordinate. A list
 * must hold real numbers, as its members are not converted. A width or height of 0 or less falls
 * back to the default box.
 */
function readViewBox(value: unknown): string {
  const parts: unknown[] = Array.isArray(value)
    ? value
    : shapeText(value)
        .split(/[\s,]+/)
        .map((part) => (part ? Number(part) : Number.NaN))
  const [, , width, height] = parts
  const isValid = parts.length === 4 && parts.every(Number.isFinite) && Number(width) > 0 && Number(height) > 0
  return isValid ? parts.join(' ') : DEFAULT_VIEW_BOX
}

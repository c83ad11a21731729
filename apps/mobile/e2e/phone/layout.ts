/*
 * Turns a tree of view nodes into frames on the screen with the Yoga engine. `layOut` has `toBox`
 * make one Yoga node per view, with style props copied over and measuring functions on texts and
 * inputs, and hangs the roots under a node of the screen's size. After a single calculation it
 * walks the boxes from the top down, because Yoga gives a place relative to the parent while a
 * frame also needs the place on the screen, with transforms and scrolling counted in. The Yoga
 * nodes live only for that one call.
 */
import Yoga, { type Node as YogaNode } from 'yoga-layout'
import { everyNode, type Frame, isModal, isScrollView, isText, textOf, type ViewNode } from './view-tree'

export interface Size {
  width: number
  height: number
}
export type Insets = Record<'top' | 'right' | 'bottom' | 'left', number>

/**
 * Keys are the endings that `applyStyle` puts into prop names: `Left` makes `marginLeft`,
 * `paddingLeft` and `borderLeftWidth`.
 */
const EDGES = {
  '': Yoga.EDGE_ALL,
  Left: Yoga.EDGE_LEFT,
  Top: Yoga.EDGE_TOP,
  Right: Yoga.EDGE_RIGHT,
  Bottom: Yoga.EDGE_BOTTOM,
  Start: Yoga.EDGE_START,
  End: Yoga.EDGE_END,
  Horizontal: Yoga.EDGE_HORIZONTAL,
  Vertical: Yoga.EDGE_VERTICAL,
}
const POSITIONS = ['Left', 'Top', 'Right', 'Bottom', 'Start', 'End'] as const
const GAPS = { gap: Yoga.GUTTER_ALL, rowGap: Yoga.GUTTER_ROW, columnGap: Yoga.GUTTER_COLUMN }
const DIRECTIONS: Record<string, number> = {
  column: Yoga.FLEX_DIRECTION_COLUMN,
  'column-reverse': Yoga.FLEX_DIRECTION_COLUMN_REVERSE,
  row: Yoga.FLEX_DIRECTION_ROW,
  'row-reverse': Yoga.FLEX_DIRECTION_ROW_REVERSE,
}
const ALIGNMENTS: Record<string, number> = {
  auto: Yoga.ALIGN_AUTO,
  baseline: Yoga.ALIGN_BASELINE,
  center: Yoga.ALIGN_CENTER,
  'flex-end': Yoga.ALIGN_FLEX_END,
  'flex-start': Yoga.ALIGN_FLEX_START,
  stretch: Yoga.ALIGN_STRETCH,
}
const JUSTIFICATIONS: Record<string, number> = {
  center: Yoga.JUSTIFY_CENTER,
  'flex-end': Yoga.JUSTIFY_FLEX_END,
  'flex-start': Yoga.JUSTIFY_FLEX_START,
  'space-around': Yoga.JUSTIFY_SPACE_AROUND,
  'space-between': Yoga.JUSTIFY_SPACE_BETWEEN,
  'space-evenly': Yoga.JUSTIFY_SPACE_EVENLY,
}
/**
 * Kept apart from `NUMBERS` because a length may also be a string such as '50%', which Yoga's
 * setters take; a flex factor is passed on only when it is a number.
 */
const LENGTHS = [
  ['width', 'setWidth'],
  ['height', 'setHeight'],
  ['minWidth', 'setMinWidth'],
  ['minHeight', 'setMinHeight'],
  ['maxWidth', 'setMaxWidth'],
  ['maxHeight', 'setMaxHeight'],
  ['flexBasis', 'setFlexBasis'],
] as const
const NUMBERS = [
  ['flex', 'setFlex'],
  ['flexGrow', 'setFlexGrow'],
  ['flexShrink', 'setFlexShrink'],
  ['aspectRatio', 'setAspectRatio'],
] as const

interface Box {
  node: ViewNode
  yoga: YogaNode
  children: Box[]
}

/** Letters of one width: enough for lines to break and rows to have a height, not for a picture. */
function measureText(node: ViewNode) {
  const size = Number(node.props.fontSize ?? 14)
  const lineHeight = Number(node.props.lineHeight ?? size * 1.2)
  const widths = textOf(node)
    .split('\n')
    .map((line) => line.length * size * 0.55)
  // Yoga may ask several times in one layout, with different widths, so the widths of the lines
  // are worked out once outside.
  return (available: number, mode: number): Size => {
    const limit = mode === Yoga.MEASURE_MODE_UNDEFINED ? Number.POSITIVE_INFINITY : available
    // Each written line wraps by itself: 20 letters of size 14 are 154 wide and take 2 lines where
    // 100 is available. An empty line still counts as one, and so does any line when the width has
    // no limit.
    const lines = widths.reduce((sum, width) => sum + Math.max(1, Math.ceil(width / limit)), 0)
    // A `numberOfLines` that is absent or 0 sets no limit.
    const shown = Math.min(lines, Number(node.props.numberOfLines) || lines)
    const width = mode === Yoga.MEASURE_MODE_EXACTLY ? available : Math.min(Math.max(...widths), limit)
    return { width: Math.ceil(width), height: shown * lineHeight }
  }
}

function applyStyle(yoga: YogaNode, { props }: ViewNode): void {
  // The cast only quiets the type checker; percentages go through as the strings they are.
  const length = (name: string) => props[name] as number | undefined
  for (const [name, setter] of LENGTHS) if (props[name] != null) yoga[setter](length(name))
  for (const [name, setter] of NUMBERS) if (typeof props[name] === 'number') yoga[setter](length(name))
  // The order of edges doesn't matter, since Yoga itself lets a single side win over horizontal or
  // vertical, and those over all.
  for (const [name, edge] of Object.entries(EDGES)) {
    if (props[`margin${name}`] != null) yoga.setMargin(edge, length(`margin${name}`))
    if (props[`padding${name}`] != null) yoga.setPadding(edge, length(`padding${name}`))
    if (props[`border${name}Width`] != null) yoga.setBorder(edge, length(`border${name}Width`))
  }
  for (const side of POSITIONS) {
    const distance = length(side.toLowerCase()) ?? length('inset')
    if (distance != null) yoga.setPosition(EDGES[side], distance)
  }
  for (const [name, gutter] of Object.entries(GAPS)) if (props[name] != null) yoga.setGap(gutter, length(name))
  const choose = (name: string, choices: Record<string, number>, set: (choice: number) => void) => {
    // A missing or unlisted value finds no choice, and Yoga's default stays. The test is against
    // undefined because 0 is a real choice, as for `column`.
    const choice = choices[String(props[name])]
    if (choice !== undefined) set(choice)
  }
  choose('flexDirection', DIRECTIONS, (choice) => yoga.setFlexDirection(choice))
  choose('alignItems', ALIGNMENTS, (choice) => yoga.setAlignItems(choice))
  choose('alignSelf', ALIGNMENTS, (choice) => yoga.setAlignSelf(choice))
  choose('justifyContent', JUSTIFICATIONS, (choice) => yoga.setJustifyContent(choice))
  choose('flexWrap', { wrap: Yoga.WRAP_WRAP }, (choice) => yoga.setFlexWrap(choice))
  choose('position', { absolute: Yoga.POSITION_TYPE_ABSOLUTE }, (choice) => yoga.setPositionType(choice))
  choose('display', { none: Yoga.DISPLAY_NONE, contents: Yoga.DISPLAY_CONTENTS }, (choice) => yoga.setDisplay(choice))
}

/** Keeps clear of the system's bars by itself. */
function padForInsets(yoga: YogaNode, { props }: ViewNode, insets: Insets): void {
  const edges = (props.edges ?? {}) as Record<string, string>
  for (const side of ['top', 'right', 'bottom', 'left'] as const) {
    const name = `${side.charAt(0).toUpperCase()}${side.slice(1)}` as 'Top'
    const own = Number(props[`padding${name}`] ?? props.padding ?? 0)
    // This replaces the padding that `applyStyle` has set on the side, so it must run later and
    // add the view's own: a padding of 16 and an inset of 24 give 40.
    if (edges[side] !== 'off') yoga.setPadding(EDGES[name], own + insets[side])
  }
}

/**
 * Texts, inputs and SVG views become leaves. Yoga refuses children on a node that has a measuring
 * function, so the stretches inside a text get their frames in `layOut` instead.
 */
function toBox(node: ViewNode, screen: Size, insets: Insets): Box {
  const yoga = Yoga.Node.create()
  applyStyle(yoga, node)
  if (node.viewName === 'RNCSafeAreaView') padForInsets(yoga, node, insets)
  const { fontSize, lineHeight } = node.props
  if (node.viewName === 'RCTText') yoga.setMeasureFunc(measureText(node))
  else if (node.viewName === 'AndroidTextInput') {
    // A width of 0 or NaN, as when Yoga sets no limit, becomes 100.
    yoga.setMeasureFunc((width) => ({
      width: width || 100,
      height: Number(lineHeight ?? Number(fontSize ?? 14) * 1.3),
    }))
  } else if (!node.viewName.startsWith('RNSVG')) {
    // Lets the content be measured without a limit in the main direction, so it can grow longer
    // than the view.
    if (isScrollView(node)) yoga.setOverflow(Yoga.OVERFLOW_SCROLL)
    // Comes after `applyStyle`, so that the size of the screen wins over the modal's own style.
    if (isModal(node)) {
      yoga.setPositionType(Yoga.POSITION_TYPE_ABSOLUTE)
      yoga.setWidth(screen.width)
      yoga.setHeight(screen.height)
    }
    const children = node.children.map((child) => toBox(child, screen, insets))
    for (const [at, child] of children.entries()) yoga.insertChild(child.yoga, at)
    return { node, yoga, children }
  }
  return { node, yoga, children: [] }
}

/** How far the view is drawn from the place that it is laid out in. */
function movementOf({ props }: ViewNode): { x: number; y: number } {
  const steps = Array.isArray(props.transform) ? (props.transform as Record<string, unknown>[]) : []
  // Only plain shifts count: steps of 10, a scale and 5 add up to 15, and a step without a usable
  // number adds 0.
  const sum = (name: string) => steps.reduce((all, step) => all + (Number(step[name]) || 0), 0)
  return { x: sum('translateX'), y: sum('translateY') }
}

/** Where each view stands, by its tag. The engine is the one that phones lay out with. */
export function layOut(
  roots: readonly ViewNode[],
  screen: Size,
  insets: Insets,
  scrolledBy: (tag: number) => { x: number; y: number },
): Map<number, Frame> {
  const frames = new Map<number, Frame>()
  const window = Yoga.Node.create()
  window.setWidth(screen.width)
  window.setHeight(screen.height)
  const boxes = roots.map((root) => toBox(root, screen, insets))
  for (const [at, box] of boxes.entries()) window.insertChild(box.yoga, at)
  window.calculateLayout(screen.width, screen.height, Yoga.DIRECTION_LTR)
  // `left` and `top` are where the parent's content starts on the screen. A child at x 10 with a
  // shift of 5, in a parent at 20, lands at 35, while its `x` stays 10.
  const place = ({ node, yoga, children }: Box, left: number, top: number) => {
    const { left: x, top: y, width, height } = yoga.getComputedLayout()
    const moved = movementOf(node)
    // A modal starts at the screen's corner, wherever its parent stands or has scrolled to.
    const frame = isModal(node) ? { left: 0, top: 0 } : { left: left + x + moved.x, top: top + y + moved.y }
    frames.set(node.tag, { x, y, width, height, ...frame })
    // Where in the text a stretch of it stands is not known.
    if (isText(node))
      for (const stretch of everyNode(node.children)) frames.set(stretch.tag, { ...frame, x, y, width, height })
    // Scrolling moves the children and not the view itself. They start from the shifted frame, so
    // a parent's transform carries them along.
    const offset = scrolledBy(node.tag)
    for (const child of children) place(child, frame.left - offset.x, frame.top - offset.y)
  }
  for (const box of boxes) place(box, 0, 0)
  // Yoga's nodes are not garbage collected, so they are freed by hand, and only after `place` has
  // read the results from them.
  window.freeRecursive()
  return frames
}

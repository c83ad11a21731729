/** A view as the app's renderer describes it to the system. A change makes a new one with the same tag. */
export interface ViewNode {
  readonly tag: number
  readonly viewName: string
  readonly props: Readonly<Record<string, unknown>>
  /** What the renderer wants back with each event. */
  readonly handle: object
  readonly children: ViewNode[]
}

export interface Frame {
  /** Within the parent. */
  x: number
  y: number
  /** On the screen. */
  left: number
  top: number
  width: number
  height: number
}

/** Leaves out those that don't fit, with all that they hold. */
export function* everyNode(
  nodes: readonly ViewNode[],
  fits: (node: ViewNode) => boolean = () => true,
): Generator<ViewNode> {
  for (const node of nodes) {
    if (!fits(node)) continue
    yield node
    yield* everyNode(node.children, fits)
  }
}

export function textOf(node: ViewNode): string {
  return node.viewName === 'RCTRawText' ? String(node.props.text ?? '') : node.children.map(textOf).join('')
}

/** A text, or a stretch of one that looks or works otherwise, such as a link. */
export const isText = ({ viewName }: ViewNode): boolean => viewName === 'RCTText' || isStretch({ viewName })
export const isStretch = ({ viewName }: { viewName: string }): boolean => viewName === 'RCTVirtualText'
export const isModal = (node: ViewNode): boolean => node.viewName.endsWith('ModalHostView')
export const isScrollView = (node: ViewNode): boolean => node.viewName.endsWith('ScrollView')

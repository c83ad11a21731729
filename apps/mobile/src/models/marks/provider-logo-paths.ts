/** One piece of a logo; the colour always comes from where it is drawn. */
export interface LogoPath {
  /**
   * SVG path data. The pieces below use capital commands, whose numbers are absolute places in the
   * box, so moving a sign means changing all of its points.
   */
  d: string
  /**
   * With 'evenodd' an area enclosed twice stays empty; when left out, SVG's nonzero rule applies,
   * where a hole depends on the direction in which its outline runs.
   */
  fillRule?: 'evenodd'
  /**
   * None of the pieces in MULTI_PATH_LOGOS sets it.
   */
  transform?: string
}

/** Plain signs in a box of 24 by 24, one for each provider that has none of the drawings below. */
export const PROVIDER_LOGO_PATHS = {
  alibaba: 'M12 2 21 7V17L12 22 3 17V7ZM12 6.6 7 9.4V14.6L12 17.4 17 14.6V9.4Z',
  azure: 'M9.4 3H14.6L21 21H13.7L15.4 16.6 9.7 12.2 7 21H3Z',
  bedrock: 'M12 2 20.5 7 12 12 3.5 7ZM3 9.2 11 14V22.5L3 17.8ZM21 9.2V17.8L13 22.5V14Z',
  deepseek:
    'M2.5 8C5.5 8 6.4 10.4 8.6 12.4 11.4 14.9 15 14.6 17.2 12 18.6 10.3 19.6 8.4 22 7.4 21.6 14.6 17.4 19.4 11.6 19.4 6 19.4 2.5 15.2 2.5 8Z',
  google: 'M12 2C12.7 8 16 11.3 22 12 16 12.7 12.7 16 12 22 11.3 16 8 12.7 2 12 8 11.3 11.3 8 12 2Z',
  minimax: 'M2.5 9H5V15H2.5ZM6.6 5H9.1V19H6.6ZM10.8 8H13.3V16H10.8ZM14.9 3.5H17.4V20.5H14.9ZM19 9H21.5V15H19Z',
  mistral: 'M3 4H7V8H10V12H14V8H17V4H21V20H17V13H15V17H9V13H7V20H3Z',
  moonshot: 'M14.6 2.4A10 10 0 1 0 21.8 14.2 8.6 8.6 0 0 1 14.6 2.4Z',
  opencode: 'M4 3H20V21H4ZM8 7V17H16V7Z',
  openrouter:
    'M2 10.5H7.5L11.5 6.5H14.5V3L21 8 14.5 13V9.5H13L10.5 12 13 14.5H14.5V11L21 16 14.5 21V17.5H11.5L7.5 13.5H2Z',
  vercel: 'M12 3.5 22 20.5H2Z',
  xai: 'M3 3H7.6L12 9.5 16.4 3H21L14.3 12 21 21H16.4L12 14.5 7.6 21H3L9.7 12Z',
  xiaomi: 'M3 4H15A6 6 0 0 1 21 10V20H17V10.5A2.5 2.5 0 0 0 14.5 8H7V20H3ZM10 11.5H14V20H10Z',
  zhipu: 'M4 4H20V7.6L10 16.4H20V20H4V16.4L14 7.6H4Z',
}

/** Those that take several pieces. */
export const MULTI_PATH_LOGOS = {
  kling: [
    { d: 'M4 4A14 14 0 0 1 20 14 14 14 0 0 1 4 4Z' },
    { d: 'M20 20A14 14 0 0 1 4 10 14 14 0 0 1 20 20Z', fillRule: 'evenodd' },
  ],
  pixverse: [
    { d: 'M4 3H14A6 6 0 0 1 14 15H8V21H4ZM8 7V11H14A2 2 0 0 0 14 7Z', fillRule: 'evenodd' },
    { d: 'M16 17H20V21H16Z' },
  ],
  vidu: [{ d: 'M3 4H7.5L12 15 10 20Z' }, { d: 'M21 4H16.5L13.2 12.2 15.2 17Z' }],
} satisfies Record<string, LogoPath[]>

/** In boxes of 24 by 24 too. */
export const ANTHROPIC_PROVIDER_PATH = 'M10.2 4H13.8L21 20H17.2L15.6 16.2H8.4L6.8 20H3ZM9.8 13H14.2L12 7.8Z'
/**
 * Three nested hexagons: the outer and the innermost run clockwise, the middle one the other way.
 * This gives a ring, a gap and a solid core under either fill rule; turning the middle one round
 * would close the gap under nonzero.
 */
export const OPENAI_PROVIDER_PATH =
  'M12 1.8 20.8 6.9V17.1L12 22.2 3.2 17.1V6.9ZM12 4.9 5.9 8.4V15.6L12 19.1 18.1 15.6V8.4ZM12 7.6 15.8 9.8V14.2L12 16.4 8.2 14.2V9.8Z'

/** The gateway's own sign. */
export const ZQ_VIEW_BOX = '0 0 30 20'
/**
 * Height divided by width, so a mark 30 wide is 20 high. It has to change together with
 * ZQ_VIEW_BOX.
 */
export const ZQ_ASPECT = 20 / 30
/**
 * The last piece is a ring around 22, 10, whose hole stays open because its inner arc runs against
 * the outer one. The short piece before it starts on the edge of that ring and reaches 30, the
 * full width of the box.
 */
export const ZQ_SYMBOL_PATHS = [
  'M1 2H19L11 10H17L13 14H1L9 6H1Z',
  'M27.87 13.81A7 7 0 0 1 25.81 15.87L28 18.1 30 16Z',
  'M22 3A7 7 0 1 1 21.9 17 7 7 0 0 1 22 3ZM22 6.6A3.4 3.4 0 1 0 22.1 13.4 3.4 3.4 0 0 0 22 6.6Z',
]

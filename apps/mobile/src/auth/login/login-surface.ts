/*
 * Works out where the sign-in panel goes in a window, as pure arithmetic without state. The size
 * picks a mode, the mode picks a stage with its scale and offsets, and the stage is then shifted
 * past the window's insets. Placement comes last: it turns stage units into window pixels and
 * pushes the panel into the region that the keyboard and the window's regions leave. A surface
 * depends on the window alone, so it can be kept while the keyboard moves and just the placement
 * is computed again.
 */
import { type AdaptiveWindow, keyboardControlRegion, type WindowRect } from '@/ui/window/window-geometry'
import { LOGIN_GROUP } from './login-metrics'

export type LoginSurfaceMode = 'phone' | 'compact-wide' | 'pad-portrait' | 'pad-landscape'

/** The stage on which the brand and the sign-in panel stand, as it is scaled into a window. */
export interface LoginStage {
  /** Pixels per design unit. */
  scale: number
  /**
   * Offsets are in window pixels and are added after scaling: x = offsetX + loginX * scale.
   */
  offsetX: number
  offsetY: number
  /** Where the panel begins, in design units. */
  loginX: number
  loginY: number
  /** The panel's own scale on the stage. */
  loginGroupScale: number
}

export interface LoginSurface extends LoginStage {
  mode: LoginSurfaceMode
  /**
   * The whole window, even where the stage was laid out in the smaller area between the insets.
   */
  viewportWidth: number
  viewportHeight: number
}

/**
 * The rectangle is in window pixels; the scale is pixels per unit of the panel's own design, with
 * the stage's scale already multiplied in.
 */
export interface LoginGroupPlacement extends WindowRect {
  scale: number
}

const PHONE_STAGE_WIDTH = 750
const PHONE_MIN_DESIGN_HEIGHT = 640
const PHONE_MAX_DESIGN_HEIGHT = 1800
const PHONE_LOGIN_X = 35
const PHONE_SHORT_LAYOUT = { designHeight: 1334, loginY: 400 }
const PHONE_TALL_LAYOUT = { designHeight: 1668, loginY: 517 }

const COMPACT_WIDE_MIN_WIDTH = 560
const PAD_LANDSCAPE_MIN_WIDTH = 1024
const PAD_LANDSCAPE_MIN_HEIGHT = 700
const PAD_PORTRAIT_MIN_WIDTH = 600
const PAD_MIN_SCALE = 0.85
/**
 * A panel of 680 units becomes 448 wide here, and 186 + 448 / 2 = 410 is the middle of 820. The
 * landscape stage is centred the same way: 366 + 224 = 590, half of 1180.
 */
const PAD_PORTRAIT_STAGE = { width: 820, height: 1180, loginX: 186, loginY: 400, loginGroupScale: 448 / 680 }
const PAD_LANDSCAPE_STAGE = { width: 1180, height: 820, loginX: 366, loginY: 236, loginGroupScale: 448 / 680 }

/** The panel's height that wide layouts centre. */
const GROUP_HEIGHT = 622
const WIDE_GROUP_SCALE = 0.58

export function resolveLoginSurfaceMode(width: number, height: number): LoginSurfaceMode {
  // A square window counts as upright, so 700 by 700 is pad-portrait. A wide one has to pass both
  // landscape limits: 1280 by 650 falls back to compact-wide, and 550 by 300 is too narrow even
  // for that and gets the phone stage.
  if (width > height) {
    if (width >= PAD_LANDSCAPE_MIN_WIDTH && height >= PAD_LANDSCAPE_MIN_HEIGHT) return 'pad-landscape'
    return width >= COMPACT_WIDE_MIN_WIDTH ? 'compact-wide' : 'phone'
  }
  return width >= PAD_PORTRAIT_MIN_WIDTH ? 'pad-portrait' : 'phone'
}

export function resolveLoginSurface(width: number, height: number): LoginSurface {
  const mode = resolveLoginSurfaceMode(width, height)
  const viewport = { mode, viewportWidth: width, viewportHeight: height }
  switch (mode) {
    case 'phone':
      return { ...viewport, ...resolveLoginStage(width, height) }
    case 'pad-portrait':
      return { ...viewport, ...fitted(PAD_PORTRAIT_STAGE, width, height, 0) }
    case 'pad-landscape':
      return { ...viewport, ...fitted(PAD_LANDSCAPE_STAGE, width, height, PAD_MIN_SCALE) }
    case 'compact-wide':
      return { ...viewport, ...(isSmall(width, height) ? smallWideStage(width, height) : wideStage(width, height)) }
  }
}

/**
 * One short side is enough: 1000 by 450 is small because of its height.
 */
const isSmall = (width: number, height: number) => width < 760 || height < 480

function resolveLoginStage(width: number, height: number): LoginStage {
  const scale = width / PHONE_STAGE_WIDTH
  const designHeight = Math.min(PHONE_MAX_DESIGN_HEIGHT, Math.max(PHONE_MIN_DESIGN_HEIGHT, height / scale))
  const [short, tall] = [PHONE_SHORT_LAYOUT, PHONE_TALL_LAYOUT]
  const tallness = Math.min(1, (designHeight - short.designHeight) / (tall.designHeight - short.designHeight))
  // From 640 to 1040 design units the panel's top sinks from 0 to 400, stays there up to 1334,
  // then slides to 517 at 1668. A window of 412 by 915 is about 1666 units high, so tallness is
  // about 0.99 and the top lies near 516.
  const loginY =
    designHeight < short.designHeight
      ? Math.min(short.loginY, Math.max(0, designHeight - 640))
      : short.loginY + (tall.loginY - short.loginY) * tallness
  return { scale, offsetX: 0, offsetY: 0, loginX: PHONE_LOGIN_X, loginY, loginGroupScale: 1 }
}

function fitted(stage: typeof PAD_PORTRAIT_STAGE, width: number, height: number, minScale: number): LoginStage {
  // The smaller ratio makes both sides fit. A portrait stage in 820 by 1000 gets 1000 / 1180 =
  // 0.847, and the spare width is split into two margins of about 62.5 pixels.
  const scale = Math.max(minScale, Math.min(width / stage.width, height / stage.height))
  const { loginX, loginY, loginGroupScale } = stage
  return {
    scale,
    offsetX: (width - stage.width * scale) / 2,
    offsetY: (height - stage.height * scale) / 2,
    loginX,
    loginY,
    loginGroupScale,
  }
}

/** A phone on its side: the stage is the window itself, the panel stands at its end. */
function smallWideStage(width: number, height: number): LoginStage {
  // Holding back 192 pixels, 16 of them behind the panel, leaves at least 176 in front of it.
  const groupScale = Math.min(WIDE_GROUP_SCALE, (width - 192) / LOGIN_GROUP.width)
  return {
    scale: 1,
    offsetX: 0,
    offsetY: 0,
    loginX: width - LOGIN_GROUP.width * groupScale - 16,
    loginY: Math.max(16, (height - GROUP_HEIGHT * groupScale) / 2),
    loginGroupScale: groupScale,
  }
}

/** A small tablet on its side: the panel is centred in the right half. */
function wideStage(width: number, height: number): LoginStage {
  const scale = Math.min(width / PAD_LANDSCAPE_STAGE.width, height / PAD_LANDSCAPE_STAGE.height)
  const offsetX = (width - PAD_LANDSCAPE_STAGE.width * scale) / 2
  const offsetY = (height - PAD_LANDSCAPE_STAGE.height * scale) / 2
  // Window pixels per panel unit. The height limit belongs to the smallest top of 108 below: a
  // panel of height - 120 that starts there ends 12 pixels above the bottom edge.
  const pixels = Math.min(WIDE_GROUP_SCALE, (width / 2 - 24) / LOGIN_GROUP.width, (height - 120) / GROUP_HEIGHT)
  // The place is wanted in window pixels, so the offset is taken off and the scale divided out;
  // the placement multiplies them back in. In 1000 by 700 the panel's middle falls on 750 and its
  // left edge on 750 - 197.2 = 552.8.
  return {
    scale,
    offsetX,
    offsetY,
    loginX: (0.75 * width - (LOGIN_GROUP.width / 2) * pixels - offsetX) / scale,
    loginY: (Math.max(108, (height - GROUP_HEIGHT * pixels) / 2) - offsetY) / scale,
    loginGroupScale: pixels / scale,
  }
}

/** The surface of a window, clear of what its edges hold. */
export function resolveLoginWindowSurface(window: AdaptiveWindow): LoginSurface {
  const { width, height, insets } = window
  const innerWidth = Math.max(1, width - insets.left - insets.right)
  // The whole window chooses this branch, but the inner size chooses the mode: 600 by 400 with
  // insets of 50 on the left and right is laid out as a phone 500 wide.
  if (width > height && isSmall(width, height)) {
    const inner = resolveLoginSurface(innerWidth, Math.max(1, height - insets.top - insets.bottom))
    return {
      ...inner,
      viewportWidth: width,
      viewportHeight: height,
      offsetX: inner.offsetX + insets.left,
      offsetY: inner.offsetY + insets.top,
    }
  }
  if (window.barEdge === 'none') return resolveLoginSurface(width, height)
  // The side insets narrow the stage, while the height stays whole. The result is then moved right
  // by the left inset, because it was computed from zero.
  const inner = resolveLoginSurface(innerWidth, height)
  return { ...inner, viewportWidth: width, offsetX: inner.offsetX + insets.left }
}

/** Where the panel stands now, above the keyboard and beside what covers a part of the screen. */
export function resolveLoginGroupPlacement(
  window: AdaptiveWindow,
  surface: LoginSurface,
  groupDesignHeight: number,
  keyboardHeight: number,
): LoginGroupPlacement {
  const fitInto = (region: WindowRect): LoginGroupPlacement => {
    // A narrow region shrinks the whole panel. A low one just cuts the height below and leaves the
    // scale as it is.
    const scale = Math.min(surface.scale * surface.loginGroupScale, region.width / LOGIN_GROUP.width)
    const width = LOGIN_GROUP.width * scale
    const height = Math.min(groupDesignHeight * scale, region.height)
    // Neither side of the panel is larger than the region by now, so the wanted place can be
    // clamped without the panel sticking out at the far end.
    const within = (wanted: number, start: number, room: number) => Math.max(start, Math.min(wanted, start + room))
    return {
      x: within(surface.offsetX + surface.loginX * surface.scale, region.x, region.width - width),
      y: within(surface.offsetY + surface.loginY * surface.scale, region.y, region.height - height),
      width,
      height,
      scale,
    }
  }
  // Occlusions are left out of the first attempt, so that one lying elsewhere on the screen does
  // not move the panel.
  const divisions = window.regions.filter((region) => region.kind === 'division')
  const placement = fitInto(keyboardControlRegion({ ...window, regions: divisions }, keyboardHeight))
  // The comparisons are strict: a region that just touches the panel's edge does not cover it, and
  // one without area is skipped.
  const isCovered = window.regions.some(
    (region) =>
      region.kind === 'occlusion' &&
      region.width > 0 &&
      region.height > 0 &&
      region.x < placement.x + placement.width &&
      placement.x < region.x + region.width &&
      region.y < placement.y + placement.height &&
      placement.y < region.y + region.height,
  )
  return isCovered ? fitInto(keyboardControlRegion(window, keyboardHeight)) : placement
}

/*
 * Draws the small square mark beside a model or provider. The kind is found first, from the
 * model's icon, a stated logo kind, or the provider's id and routes; it then selects both the
 * artwork and the inset that tells a remote badge where the drawing's corner lies. Where no kind
 * is found, a framed letter takes the logo's place. All marks share one box size, so rows line up
 * whichever is shown.
 */
import { resolveModelIconKind } from 'model-providers/model-list'
import { type ReactNode, useId } from 'react'
import { View } from 'react-native'
import Svg, { Defs, LinearGradient, Path, Stop } from 'react-native-svg'
import { readText } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { fontWeight, lineHeight, radius, typeScale } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import {
  ANTHROPIC_PROVIDER_PATH,
  type LogoPath,
  OPENAI_PROVIDER_PATH,
  ZQ_ASPECT,
  ZQ_SYMBOL_PATHS,
  ZQ_VIEW_BOX,
} from './provider-logo-paths'
import {
  getProviderLogoPaths,
  isProviderLogoKind,
  type ProviderLogoKind,
  resolveProviderLogoKind,
} from './provider-logos'
import { providerMonogram } from './provider-monogram'
import { getQuenmarMarkPaths, QUENMAR_MARK_VIEW_BOX } from './quenmar-mark'
import { RemoteSourceMark } from './remote-source-mark'

const BOX = 18
const LOGO = 13
const ZQ_WIDTH = 15
/**
 * Space left on each side when a logo is centred in the box: (18 - 13) / 2 = 2.5.
 */
const LOGO_INSET = { x: (BOX - LOGO) / 2, y: (BOX - LOGO) / 2 }
const NO_INSET = { x: 0, y: 0 }

/** From rose to teal, deeper on a light ground. */
export const MODEL_SPECTRUM_COLORS = {
  light: ['#D9466F', '#DB6B2D', '#C78A12', '#B39A00', '#6E9E1F', '#2F9257', '#1C8A86'],
  dark: ['#F58BA8', '#F7A072', '#F2C063', '#EADB6B', '#B7DB72', '#7FD49B', '#6FD0CB'],
}

interface SourceFace {
  providerId?: string | null
  /** Where its requests go, by agent. */
  routing?: unknown
  /** What the computer says of its logo. */
  logoKind?: unknown
  name?: string
  color?: string
  /** It belongs to another computer. */
  remote?: boolean
}

/** The logo of who delivers a model, or the first letter of its name. */
export function MobileProviderMark({ providerId, routing, logoKind, name = '', color, remote }: SourceFace) {
  const { colors } = useTheme()
  const fill = color ?? colors.textSecondary
  // A stated kind wins over id and routes, but only if this app knows it. One that it can't draw
  // is passed over, and the mark is worked out here as if nothing had been stated.
  const kind = isProviderLogoKind(logoKind) ? logoKind : resolveProviderLogoKind(providerId ?? '', routing)
  return kind ? (
    <MarkBox inset={insetOf(kind)} color={fill} remote={remote}>
      <Logo kind={kind} fill={fill} />
    </MarkBox>
  ) : (
    <MarkBox inset={NO_INSET} color={fill} remote={remote}>
      <Monogram name={name} color={fill} />
    </MarkBox>
  )
}

/** The sign of a model's family, else of who delivers it. */
export function MobileModelIconMark({ icon, ...source }: SourceFace & { icon?: unknown }) {
  const { colors } = useTheme()
  // An icon that is missing or has no entry in the table gives no kind, and the whole source goes
  // on to the provider's mark with its colour and remote flag intact.
  const kind = LOGO_OF_ICON[resolveModelIconKind(readText(icon)) ?? '']
  if (!kind) return <MobileProviderMark {...source} />
  const fill = source.color ?? colors.textSecondary
  return (
    <MarkBox inset={insetOf(kind)} color={fill} remote={source.remote}>
      <Logo kind={kind} fill={fill} />
    </MarkBox>
  )
}

/**
 * Read only while a mark renders, so it can stand below the component that uses it.
 */
const LOGO_OF_ICON: Record<string, ProviderLogoKind> = { claude: 'anthropic', codex: 'openai', zephyn: 'zephyn' }
/**
 * Must follow the sizes that Logo draws with, or the remote badge drifts from the artwork.
 * 'zephyn' fills the whole box and has no margin; 'zq' is 15 wide, which leaves 1.5 at each side,
 * and its height comes from its aspect.
 */
function insetOf(kind: ProviderLogoKind) {
  if (kind === 'zephyn') return NO_INSET
  return kind === 'zq' ? { x: (BOX - ZQ_WIDTH) / 2, y: (BOX - ZQ_WIDTH * ZQ_ASPECT) / 2 } : LOGO_INSET
}

interface MarkBoxProps {
  inset: { x: number; y: number }
  color: string
  remote?: boolean
  children: ReactNode
}

/**
 * The box is hidden from screen readers, so the provider has to be named by something beside it.
 * The inset is used only for the remote badge; the drawing itself is centred by the box.
 */
function MarkBox({ inset, color, remote = false, children }: MarkBoxProps) {
  const box = (
    <View aria-hidden style={{ width: BOX, height: BOX, alignItems: 'center', justifyContent: 'center' }}>
      {children}
    </View>
  )
  if (!remote) return box
  return (
    <RemoteSourceMark size={BOX} inset={inset} color={color}>
      {box}
    </RemoteSourceMark>
  )
}

function Logo({ kind, fill }: { kind: ProviderLogoKind; fill: string }) {
  switch (kind) {
    case 'anthropic':
      return <Drawing paths={[{ d: ANTHROPIC_PROVIDER_PATH, fillRule: 'evenodd' }]} fill={fill} />
    case 'openai':
      return <Drawing paths={[{ d: OPENAI_PROVIDER_PATH, fillRule: 'evenodd' }]} fill={fill} />
    case 'openai-spectrum':
      return <OpenAISpectrumArtwork fill={fill} />
    // At a size of 18 the mark comes in its compact form with 16 petals in each ring. The size
    // passed here picks the level of detail, while width and height do the scaling.
    case 'zephyn':
      return (
        <Drawing
          paths={getQuenmarMarkPaths(BOX)}
          fill={fill}
          width={BOX}
          height={BOX}
          viewBox={QUENMAR_MARK_VIEW_BOX}
        />
      )
    case 'zq': {
      const paths = ZQ_SYMBOL_PATHS.map((d) => ({ d }))
      return <Drawing paths={paths} fill={fill} width={ZQ_WIDTH} height={ZQ_WIDTH * ZQ_ASPECT} viewBox={ZQ_VIEW_BOX} />
    }
    // The cases above take away the kinds with a drawing of their own, which leaves those that the
    // path tables hold. A new drawn kind needs a case here, or the call no longer type-checks
    // unless a table has it too.
    default:
      return <Drawing paths={getProviderLogoPaths(kind)} fill={fill} />
  }
}

interface DrawingProps {
  paths: readonly LogoPath[]
  fill: string
  width?: number
  height?: number
  viewBox?: string
}

/**
 * The defaults suit logos drawn on a 24 by 24 grid; others bring their own view box. Keys include
 * the transform because the petals of a ring share one outline and differ only in their turn. The
 * fill comes after the spread, so it overrides whatever colour a path might carry.
 */
function Drawing({ paths, fill, width = LOGO, height = LOGO, viewBox = '0 0 24 24' }: DrawingProps) {
  return (
    <Svg width={width} height={height} viewBox={viewBox}>
      {paths.map((path) => (
        <Path key={`${path.transform} ${path.d}`} {...path} fill={fill} />
      ))}
    </Svg>
  )
}

function OpenAISpectrumArtwork({ fill }: { fill: string }) {
  const { mode } = useTheme()
  // Marks on one screen must not share a gradient: the first to go would take it from the others.
  const id = `openai-spectrum-${useId().replaceAll(':', '')}`
  // The stops are spread evenly from 0 to 1: with seven colours the third lies at 2 / 6, about
  // 0.33. Colours serve as keys, so one list must not name the same colour twice.
  const spectrum = MODEL_SPECTRUM_COLORS[mode]
  const isDark = mode === 'dark'
  // Painted twice, first in the plain fill and then in the gradient. Both layers are translucent,
  // so the text colour tints the spectrum.
  const shape = { d: OPENAI_PROVIDER_PATH, fillRule: 'evenodd' } as const
  return (
    <Svg width={LOGO} height={LOGO} viewBox="0 0 24 24">
      <Defs>
        <LinearGradient id={id} gradientUnits="userSpaceOnUse" x1={2} y1={2} x2={22} y2={22}>
          {spectrum.map((color, index) => (
            <Stop key={color} offset={index / (spectrum.length - 1)} stopColor={color} />
          ))}
        </LinearGradient>
      </Defs>
      <Path {...shape} fill={fill} opacity={isDark ? 0.3 : 0.35} />
      <Path {...shape} fill={`url(#${id})`} opacity={isDark ? 0.78 : 0.72} />
    </Svg>
  )
}

function Monogram({ name, color }: { name: string; color: string }) {
  return (
    <View style={[monogram.frame, { borderColor: color }]}>
      <Text style={[monogram.letter, { color }]}>{providerMonogram(name)}</Text>
    </View>
  )
}

const monogram = {
  frame: {
    width: BOX,
    height: BOX,
    borderWidth: 1,
    borderRadius: radius.micro,
    alignItems: 'center',
    justifyContent: 'center',
  },
  letter: {
    fontSize: typeScale.micro,
    lineHeight: lineHeight.micro,
    fontWeight: fontWeight.semibold,
    includeFontPadding: false,
    textAlign: 'center',
  },
} as const

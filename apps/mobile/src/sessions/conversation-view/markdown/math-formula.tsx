import { useContext, useEffect, useRef, useState } from 'react'
import { StyleSheet } from 'react-native'
import { LruCache } from '@/lib/lru-cache'
import { asRecord, parseJson, readNumber, readText } from '@/lib/read-record'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import { useTheme } from '@/theme/theme-provider'
import { useCountedWebView } from '../../render-metrics'
import { buildMathWebViewHtml } from '../../rich-text/pages/math-page'
import { RichContentContext } from '../../rich-text/pages/rich-content-context'
import { FIRST_FORMULA_HEIGHT, FormulaFrame } from './drawing-frames'
import { useDeferredRichContent } from './use-deferred-rich-content'

const MIN_HEIGHT = 44
const MAX_HEIGHT = 320
const WORTH_MOVING = 3
const MAX_REMEMBERED = 200
const MAX_MARKUP_LENGTH = 200_000

/** Final heights by formula and width: one seen again opens at its size. */
const heights = new LruCache<string, number>({ maxEntries: MAX_REMEMBERED })

interface MathFormulaWebViewProps {
  source: string
  active?: boolean
  testID?: string
}

/** A formula on a line of its own, typeset in a small page. */
export function MathFormulaWebView({ source, active = true, testID }: MathFormulaWebViewProps) {
  const { colors } = useTheme()
  const runtime = useContext(RichContentContext)
  const [width, setWidth] = useState(0)
  const heightKey = JSON.stringify([source, width])
  const look = { background: colors.surface, textPrimary: colors.textPrimary, textSecondary: colors.textSecondary }
  const cacheKey = JSON.stringify(['math', source, ...Object.values(look), width])
  const granted = useDeferredRichContent(cacheKey, active && (!runtime || width > 0))
  const [height, setHeight] = useState(() => heights.get(heightKey) ?? FIRST_FORMULA_HEIGHT)
  const isFinal = useRef(false)
  /** Until then the source shows through: a page that draws itself bit by bit flickers. */
  const [drawnKey, setDrawnKey] = useState<string | null>(null)
  useEffect(() => {
    const known = heights.get(heightKey)
    isFinal.current = known !== undefined
    setHeight(known ?? FIRST_FORMULA_HEIGHT)
  }, [heightKey])

  const isDrawn = granted && drawnKey === cacheKey

  useCountedWebView('math', granted)
  const receive = (text: string) => {
    const message = asRecord(parseJson(text))
    if (message?.kind === 'math-rendered') {
      const markup = readText(message.markup)
      if (markup && markup.length <= MAX_MARKUP_LENGTH) runtime?.set(cacheKey, markup)
      return
    }
    const reported = readNumber(message?.height)
    if (message?.kind !== 'math-height' || reported === null || reported <= 0) return
    const next = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, Math.ceil(reported)))
    if (message.stage === 'source') {
      // Room for a long source; a short one waits in the place as it is.
      if (!isFinal.current) setHeight((current) => Math.max(current, next))
      return
    }
    if (message.stage === 'katex') {
      setDrawnKey(cacheKey)
      isFinal.current = true
      heights.set(heightKey, next)
    }
    setHeight((current) => (Math.abs(next - current) >= WORTH_MOVING ? next : current))
  }
  return (
    <FormulaFrame
      height={height}
      isDrawn={isDrawn}
      onWidth={runtime ? setWidth : undefined}
      source={source}
      testID={testID}
    >
      {granted ? (
        <EmbeddedPage
          key={cacheKey}
          onMessage={receive}
          source={{ html: buildMathWebViewHtml(source, look, runtime?.get(cacheKey), runtime !== null) }}
          style={[StyleSheet.absoluteFill, { opacity: isDrawn ? 1 : 0 }]}
          title={source}
        />
      ) : null}
    </FormulaFrame>
  )
}

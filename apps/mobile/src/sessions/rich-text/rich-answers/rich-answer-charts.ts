/*
 * Computes the numbers needed to draw a chart, without drawing it. Raw node properties are first
 * reduced to labelled finite-range points, and a line plot then derives its value range, scale,
 * ticks, margins and label spacing from them, in that order, because the left margin depends on
 * the tick texts and the label spacing on the margins.
 */
import { i18n } from '@/i18n/i18n'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import type { RichNode } from './rich-answer-nodes'
import { MAX_RICH_LIST_ENTRIES, type RichValues, richEvaluate, richNumeric } from './rich-answer-values'

export interface RichChartPoint {
  label: string
  value: number
}

export interface RichLinePlotLayout {
  width: number
  height: number
  left: number
  right: number
  min: number
  max: number
  ticks: { value: number; y: number; label: string }[]
  labels: { label: string; x: number }[]
  /** The baseline of the labels below the plot. */
  labelY: number
  points: (RichChartPoint & { x: number; y: number })[]
  showValues: boolean
}

/**
 * The list is cut to its limit before entries are evaluated, so dropped entries still use up
 * places. An entry that is no record or has no numeric value disappears; a missing label becomes
 * empty.
 */
export function richChart(node: RichNode, values: RichValues): RichChartPoint[] {
  const { data } = node.props
  return (Array.isArray(data) ? data.slice(0, MAX_RICH_LIST_ENTRIES) : []).flatMap((entry) => {
    const record = asRecord(entry)
    const value = richNumeric(richEvaluate(record?.value, values))
    return record && !Number.isNaN(value)
      ? [{ label: typeof record.label === 'string' ? record.label : '', value }]
      : []
  })
}

const CHARACTER_WIDTH = 7
const WIDE_CHARACTER_WIDTH = 12
const VALUE_CHARACTER_WIDTH = 8

/**
 * An estimate that counts by code point, so a character stored as a surrogate pair counts once.
 * "A漢" is 7 + 12 = 19 wide.
 */
const widthOf = (label: string) =>
  Array.from(label).reduce((width, char) => width + (char > '\u00ff' ? WIDE_CHARACTER_WIDTH : CHARACTER_WIDTH), 0)

/** Where the lines, labels and points of a line plot lie. */
export function richLinePlot(
  chartPoints: readonly RichChartPoint[],
  availableWidth: number,
  options: UnknownRecord = {},
): RichLinePlotLayout {
  const option = (name: string, fallback: number) =>
    Number.isFinite(options[name]) ? (options[name] as number) : fallback
  const width = Math.max(180, availableWidth)
  const height = Math.max(80, option('height', 220))
  const top = Math.max(0, option('top', 28))
  const bottom = height - Math.max(0, option('bottom', 28))
  const { min, max } = valueRange(chartPoints, options, option)

  // Divided first: the span of very large numbers is no number any more.
  const scale = Math.max(Math.abs(min), Math.abs(max), 1)
  // With -1e308 and 1e308 a plain difference would be Infinity; divided by the scale it is 1 - -1
  // = 2. The fallback to 1 avoids a division by zero when both ends are equal after rounding.
  const span = max / scale - min / scale || 1
  const yOf = (value: number) => bottom - ((value / scale - min / scale) / span) * (bottom - top)

  const count = Math.min(50, Math.max(2, Math.round(option('ticks', 4))))
  const step = max / (count - 1) - min / (count - 1)
  // One decimal more than the step's size asks for: a step of 0.25 gives 2 decimals, a step of 25
  // gives 0.
  const decimals = Math.min(12, Math.max(0, Math.floor(option('decimals', Math.ceil(-Math.log10(step)) + 1))))
  const format = new Intl.NumberFormat(i18n.language, { maximumFractionDigits: decimals })
  const ticks = Array.from({ length: count }, (_, index) => {
    const value = min + step * index
    return { value, y: yOf(value), label: format.format(Number(value.toFixed(decimals))) }
  })

  const longestTick = Math.max(...ticks.map(({ label }) => label.length))
  const left = Math.max(0, option('left', longestTick * CHARACTER_WIDTH + 12))
  const right = Math.max(0, option('right', 20))
  // Each point gets an equal band and sits in its middle. A width of 320 with margins 40 and 20
  // and four points gives bands of 65, the first point at 72.5.
  const band = (width - left - right) / Math.max(1, chartPoints.length)
  const points = chartPoints.map((point, index) => ({ ...point, x: left + (index + 0.5) * band, y: yOf(point.value) }))
  const widestLabel = Math.max(1, ...points.map(({ label }) => widthOf(label)))
  // Labels are thinned when they would touch: a widest label of 58 needs 70, so bands of 30 show
  // every third one.
  const stride = Math.max(1, Math.ceil((widestLabel + 12) / Math.max(1, band)))
  const longestValue = Math.max(1, ...points.map(({ value }) => String(value).length))
  return {
    width,
    height,
    left,
    right,
    min,
    max,
    ticks,
    labels:
      options.showLabels === false
        ? []
        : points.filter((_, index) => index % stride === 0).map(({ label, x }) => ({ label, x })),
    labelY: height - 6,
    points,
    showValues:
      typeof options.showValues === 'boolean' ? options.showValues : longestValue * VALUE_CHARACTER_WIDTH + 16 <= band,
  }
}

function valueRange(
  points: readonly RichChartPoint[],
  options: UnknownRecord,
  option: (name: string, fallback: number) => number,
): { min: number; max: number } {
  const values = points.map(({ value }) => value)
  if (options.includeZero === true) values.push(0)
  const low = points.length > 0 ? Math.min(...values) : 0
  const high = points.length > 0 ? Math.max(...values) : 1
  // Room of a tenth at both ends: 0 to 100 becomes -10 to 110. Equal values have no span, so 5
  // alone uses 0.25 and becomes 4.975 to 5.025; zeros use 1.
  const padding = 0.1 * (high - low || Math.abs(high) * 0.05 || 1)
  const finite = (value: number) => Math.min(Number.MAX_VALUE, Math.max(-Number.MAX_VALUE, value))
  const min = option('yMin', finite(low - padding))
  const max = option('yMax', finite(high + padding))
  // Options can cross over; yMin 10 with yMax 5 gives 10 to 11.
  return { min, max: max > min ? max : min + 1 }
}

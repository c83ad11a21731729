import { atomic, classic, inline } from 'react-native-web/dist/exports/StyleSheet/compiler'
import { createSheet } from 'react-native-web/dist/exports/StyleSheet/dom'
import { preprocess } from 'react-native-web/dist/exports/StyleSheet/preprocess'
import { styleq } from 'styleq'
import { localizeStyle } from 'styleq/transform-localize-style'

/*
 * Stands for the StyleSheet of react-native-web. There every style of a file is turned into classes as soon as the file
 * runs, whether something is drawn with it or not, and each element that is drawn has a merging function made for it.
 */

const sheet = createSheet()
/** Each style that `create` was given: its name there, and its classes once something is drawn with it. */
const created = new WeakMap()

function classesOf(style) {
  const known = created.get(style)
  if (typeof known !== 'string') return known
  const [name, rest] = known.split('$raw')
  const [classes, rules] = rest === undefined ? atomic(preprocess(style)) : classic(style, name)
  for (const [texts, order] of rules) for (const text of texts) sheet.insert(text, order)
  created.set(style, classes)
  return classes
}

const mergeFor = (isRightToLeft) =>
  styleq.factory({
    transform(style) {
      const classes = classesOf(style)
      return classes ? localizeStyle(classes, isRightToLeft) : preprocess(style)
    },
  })
const mergeLeftToRight = mergeFor(false)
const mergeRightToLeft = mergeFor(true)

export default function StyleSheet(styles, { writingDirection } = {}) {
  const isRightToLeft = writingDirection === 'rtl'
  const merged = (isRightToLeft ? mergeRightToLeft : mergeLeftToRight)(styles)
  if (merged[1]) merged[1] = inline(merged[1], isRightToLeft)
  return merged
}

StyleSheet.create = (styles) => {
  for (const name in styles) if (styles[name] && !styles[name].$$css) created.set(styles[name], name)
  return styles
}
StyleSheet.compose = (first, second) => [first, second]
StyleSheet.flatten = (...styles) => {
  const parts = styles.flat(Number.POSITIVE_INFINITY)
  return Object.assign({}, ...parts.filter((part) => typeof part === 'object'))
}
StyleSheet.getSheet = () => ({ id: sheet.id, textContent: sheet.getTextContent() })
StyleSheet.hairlineWidth = 1
StyleSheet.absoluteFillObject = { position: 'absolute', left: 0, right: 0, top: 0, bottom: 0 }
StyleSheet.absoluteFill = StyleSheet.create({ fill: { ...StyleSheet.absoluteFillObject } }).fill

import { createElement } from 'react'
import AccessibilityUtil from 'react-native-web/dist/modules/AccessibilityUtil'
import createDOMProps from 'react-native-web/dist/modules/createDOMProps'
import { LocaleProvider } from './locale'

/*
 * Stands for `createElement` of react-native-web, which wraps every text in a context of its own. Only a direction that
 * somebody chose matters to what is inside.
 */

export default function createStyledElement(component, props, options) {
  const element = (typeof component === 'string' && AccessibilityUtil.propsToAccessibilityComponent(props)) || component
  const domProps = createDOMProps(element, props, options)
  const drawn = createElement(element, domProps)
  const { dir: direction, lang: locale } = domProps
  return direction && direction !== 'auto' ? createElement(LocaleProvider, { direction, locale }, drawn) : drawn
}

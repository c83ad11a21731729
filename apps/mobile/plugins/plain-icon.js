import { createElement } from 'react'
import { unstable_createElement as createStyledElement } from 'react-native-web'

/*
 * Stands for the maker of icons of lucide-react-native, which puts every line of an icon together anew whenever it is
 * drawn. In a browser the lines take their looks from the drawing around them.
 */

const LOOKS = { fill: 'none', strokeLinecap: 'round', strokeLinejoin: 'round' }

export default function createLucideIcon({ name: displayName, size: room = 24, node }) {
  const children = node.map(([tag, attributes]) => createElement(tag, attributes))
  const draw = ({ color: stroke = 'currentColor', size = 24, strokeWidth = 2, ...rest }) => {
    const box = { width: size, height: size, viewBox: `0 0 ${room} ${room}` }
    return createStyledElement('svg', { ...LOOKS, ...box, stroke, strokeWidth, children, ...rest })
  }
  return Object.assign(draw, { displayName })
}

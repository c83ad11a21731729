import { unstable_createElement as createElement } from 'react-native-web'

/*
 * Stands for react-native-svg, which has a component of two hundred lines take care of every line of an icon. Browsers
 * draw these elements by themselves.
 */

const element = (tag) => (props) => createElement(tag, props)

export const Svg = element('svg')
export const Circle = element('circle')
export const ClipPath = element('clipPath')
export const Defs = element('defs')
export const Ellipse = element('ellipse')
export const Image = element('image')
export const Line = element('line')
export const LinearGradient = element('linearGradient')
export const Path = element('path')
export const Polygon = element('polygon')
export const Polyline = element('polyline')
export const Rect = element('rect')
export const Stop = element('stop')
export const Text = element('text')
export const TSpan = element('tspan')
export const G = ({ x = 0, y = 0, scale = 1, transform, ...props }) =>
  createElement('g', { ...props, transform: transform ?? `translate(${x} ${y}) scale(${scale})` })

export default Svg

// The bundler makes a file of every group of modules that the same screens need: some 250 of them lie before the first
// screen, and each screen names all of its own. Whatever the root of all screens needs is always read: it becomes one file.
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const FOLDER = '/_expo/static/js/web/'
/** At the end of each file: notes for tools, and word to the loader that all of it has run. */
const NOTES = /\n\/\/# .*/g
const REPORT = /\n\(function\(\)\{var s=typeof document.*__expo_chunk_completion__.*\}\)\(\);/g
const LONG_NAME = /__shared-\w+-(\w{12})\w+\.js$/
const LIST = /\[(?:"\/_expo\/static\/js\/web\/[^"]+\.js",?)+\]/g

/** What the bundler writes anew into each of two thousand modules, and the name under which it stands in the entry once. */
const REPEATED = [
  [/Object\.defineProperty\((\w+),(['"])__esModule\2,\{value:!0\}\)/g, '__m($1)'],
  [
    /Object\.defineProperty\((\w+),("[\w$]+"),\{enumerable:!0,get:\(\)=>([\w$.]+(?:\(\w+\[\d+\]\)[\w$.]*)?)\}\)/g,
    '__x($1,$2,()=>$3)',
  ],
  [
    /\(function\((\w+)\)\{if\(\1&&\1\.__esModule\)return \1;var (\w+)=\{\};return \1&&Object\.keys\(\1\)\.forEach\(function\((\w+)\)\{if\('default'!==\3\)\{var (\w+)=Object\.getOwnPropertyDescriptor\(\1,\3\);Object\.defineProperty\(\2,\3,\4\.get\?\4:\{enumerable:!0,get:\(\)=>\1\[\3\]\}\)\}\}\),\2\.default=\1,\2\}\)/g,
    '__a',
  ],
]
const STANDS_ONCE = `var __m=e=>Object.defineProperty(e,"__esModule",{value:!0}),
__x=(e,n,get)=>Object.defineProperty(e,n,{enumerable:!0,get}),
__a=e=>{if(e&&e.__esModule)return e;var t={};for(let n of Object.keys(e??{}))if(n!=="default"){let o=Object.getOwnPropertyDescriptor(e,n);Object.defineProperty(t,n,o.get?o:{enumerable:!0,get:()=>e[n]})}return t.default=e,t};
`
const brief = (script) => REPEATED.reduce((text, [repeated, name]) => text.replace(repeated, name), script)

/** Joins those files of a finished browser app, in its folder. */
export function joinStart(app) {
  const scripts = join(app, FOLDER)
  const names = readdirSync(scripts).filter((name) => name.endsWith('.js'))
  const entry = readFileSync(join(scripts, names.find((name) => name.startsWith('entry-')) ?? ''), 'utf8')
  const root = filesOf('./_layout.tsx', entry)
  if (root.length < 2) return
  root.push(...filesOf('./index.tsx', entry).filter((file) => !root.includes(file)))
  const files = root.map((file) => readFileSync(join(app, file), 'utf8').replace(NOTES, ''))
  const report = files[0].match(REPORT)?.join('') ?? ''
  const text = files.map((file) => file.replace(REPORT, '')).join('\n') + report
  const start = `${FOLDER}start-${createHash('md5').update(text).digest('hex')}.js`
  const joined = new Set(root)
  // A thousand times it is named before the first screen.
  const shortened = (name) => name.replace(LONG_NAME, '$1.js')
  const withStart = (script) =>
    script.replace(LIST, (list) => {
      const files = JSON.parse(list).map((file) => (joined.has(file) ? start : shortened(file)))
      return JSON.stringify([...new Set(files)])
    })
  for (const name of names) {
    const text = readFileSync(join(scripts, name), 'utf8')
    const script = name.startsWith('entry-') ? STANDS_ONCE + brief(text) : text
    rmSync(join(scripts, name))
    if (!joined.has(FOLDER + name)) writeFileSync(join(scripts, shortened(name)), withStart(script), { flag: 'wx' })
  }
  writeFileSync(join(app, start), withStart(brief(text)))
  // Known before the entry runs, the first screens are drawn at once, without an empty page to begin with.
  const page = join(app, 'index.html')
  const ahead = `<script src="${start}" defer></script>`
  const html = readFileSync(page, 'utf8')
  writeFileSync(
    page,
    html.replace(/<script src="[^"]*\/entry-/, (begin) => ahead + begin),
  )
}

/** As the list of all screens names them; none where the root came with the entry itself. */
function filesOf(screen, entry) {
  const name = screen.replaceAll('.', '\\.')
  const place = new RegExp(`"${name}":\\{[^}]*\\(d\\[(\\d+)\\],d\\.paths\\)`).exec(entry)
  if (!place) return []
  const routes = entry.slice(place.index)
  const id = new RegExp(`"${place[1]}":(\\d+)[,}]`).exec(routes)?.[1]
  if (!id) throw new Error('The bundler names its files in another way than before')
  const list = new RegExp(`"${id}":(\\[[^\\]]*\\])`).exec(routes.slice(routes.indexOf('"paths":{')))?.[1]
  return list ? JSON.parse(list) : []
}

// The bundler makes a file of every group of modules that the same screens need: some 250 of them lie before the first
// screen, and each screen names all of its own. Whatever the root of all screens needs is always read: it becomes one file.
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const FOLDER = '/_expo/static/js/web/'
const LIST = /\[(?:"\/_expo\/static\/js\/web\/[^"]+\.js",?)+\]/g

/** Joins those files of a finished browser app, in its folder. */
export function joinStart(app) {
  const scripts = join(app, FOLDER)
  const names = readdirSync(scripts).filter((name) => name.endsWith('.js'))
  const entry = readFileSync(join(scripts, names.find((name) => name.startsWith('entry-')) ?? ''), 'utf8')
  const root = filesOfRoot(entry)
  if (root.length < 2) return
  const text = root.map((file) => readFileSync(join(app, file), 'utf8').replace(/\n\/\/# source.*/g, '')).join('\n')
  const start = `${FOLDER}start-${createHash('md5').update(text).digest('hex')}.js`
  const joined = new Set(root)
  const withStart = (script) =>
    script.replace(LIST, (list) => {
      const files = JSON.parse(list).map((file) => (joined.has(file) ? start : file))
      return JSON.stringify([...new Set(files)])
    })
  for (const name of names) {
    const path = join(scripts, name)
    if (joined.has(FOLDER + name)) rmSync(path)
    else writeFileSync(path, withStart(readFileSync(path, 'utf8')))
  }
  writeFileSync(join(app, start), withStart(text))
  const page = join(app, 'index.html')
  const ahead = `<link rel="preload" as="script" href="${start}">`
  writeFileSync(page, readFileSync(page, 'utf8').replace('</head>', `${ahead}</head>`))
}

/** As the list of all screens names them; none where the root came with the entry itself. */
function filesOfRoot(entry) {
  const place = /"\.\/_layout\.tsx":\{[^}]*\(d\[(\d+)\],d\.paths\)/.exec(entry)
  if (!place) return []
  const routes = entry.slice(place.index)
  const id = new RegExp(`"${place[1]}":(\\d+)[,}]`).exec(routes)?.[1]
  if (!id) throw new Error('The bundler names its files in another way than before')
  const list = new RegExp(`"${id}":(\\[[^\\]]*\\])`).exec(routes.slice(routes.indexOf('"paths":{')))?.[1]
  return list ? JSON.parse(list) : []
}

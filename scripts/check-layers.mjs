// What neither the types nor the linter see: features out of order, twins that differ, and relative paths that slip past
// the layer rules.
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { main, root, run } from './toolchain.mjs'

const src = join(root, 'apps/mobile/src')
const sources = readdirSync(src, { recursive: true }).filter((file) => /\.tsx?$/.test(file))

/** Below the features; the linter keeps their order. */
const GROUND = ['platform', 'lib', 'ui', 'theme', 'i18n']
/** Who stands on whom: a feature, or a room of one, imports only what is named before it. Tests may look further. */
const FEATURES = [
  ...['labels', 'auth', 'device-link', 'models', 'resources'],
  ...[
    'files/transfers',
    'files/kinds',
    'files/lightbox',
    'plugins',
    'invitations',
    'skein',
    'incoming-shares',
    'voice',
  ],
  ...[
    'sessions',
    'files',
    'plugins/screen',
    'chat',
    'companions',
    'remote-desktop',
    'home',
    'incoming-shares/screen',
    'settings',
    'widgets',
    'dev',
    'shell',
  ],
]
const rooms = FEATURES.toSorted((a, b) => b.length - a.length)
const roomOf = (path) => rooms.find((room) => path.startsWith(`${room}/`))

function featuresOutOfOrder() {
  const findings = []
  for (const file of sources) {
    const [top] = file.split('/')
    if (GROUND.includes(top) || /\.(test|bench)\.|\/testing\//.test(file)) continue
    const room = roomOf(file)
    if (top !== 'dev' && /from 'computer\//.test(readFileSync(join(src, file), 'utf8')))
      findings.push(`${file}: only "dev" may bring a computer along, since normal builds leave it out`)
    if (!room) findings.push(`${file}: give "${top}" its place among FEATURES in scripts/check-layers.mjs`)
    for (const [, path] of readFileSync(join(src, file), 'utf8').matchAll(/(?:from|import)\s*\(?'@\/([^']+)'/g)) {
      const other = roomOf(path)
      if (room && other && FEATURES.indexOf(other) > FEATURES.indexOf(room)) {
        findings.push(`${file}: "${path}" stands above ${room}`)
      }
    }
  }
  return findings
}

/** Another folder is named by "@/": the rules about who may import whom go by that. */
function pathsOutOfTheirFolder() {
  const findings = []
  for (const file of sources) {
    const top = file.split('/')[0]
    for (const [, path] of readFileSync(join(src, file), 'utf8').matchAll(/from '(\.\.\/[^']+)'/g)) {
      const target = relative(src, resolve(src, dirname(file), path))
      if (!target.startsWith('..') && target.split('/')[0] !== top) findings.push(`${file}: write "@/${target}"`)
    }
  }
  return findings
}

/** Computers load the catalogue of models: its documents are large, and a fault in them would end the app's start. */
function catalogueInTheApp() {
  const shared = join(root, 'packages/model-providers/src')
  const valueImports = (file) =>
    [...readFileSync(file, 'utf8').matchAll(/^(?:import|export)\s(?!type\b)[^']*?from '([^']+)'/gm)].map(
      ([, path]) => path,
    )
  const ways = sources
    .filter((file) => !/\.(test|bench)\.|\/testing\//.test(file))
    .flatMap((file) =>
      valueImports(join(src, file))
        .filter((path) => path.startsWith('model-providers/'))
        .map((path) => [file, join(shared, `${path.slice('model-providers/'.length)}.ts`)]),
    )
  const findings = []
  const seen = new Set()
  for (const way of ways) {
    const module = way.at(-1)
    if (seen.has(module)) continue
    seen.add(module)
    const names = way.map((file) => relative(root, resolve(src, file)))
    if (/\/src\/(catalog|documents)\//.test(module)) findings.push(`The app must not load ${names.join(' → ')}`)
    else
      for (const path of valueImports(module))
        if (path.startsWith('.')) ways.push([...way, resolve(dirname(module), path)])
  }
  return findings
}

/** The app carries a computer too, where there is no Node: only the folder that is named after it may use that. */
function nodeInTheComputer() {
  const folder = join(root, 'packages/computer/src')
  const files = readdirSync(folder, { recursive: true }).filter(
    (file) => file.endsWith('.ts') && !/^(node|testing)\/|\.(test|bench)\./.test(file),
  )
  return files.flatMap((file) => {
    const text = readFileSync(join(folder, file), 'utf8')
    // Some files hold the text of others, which import what they like.
    const [head] = text.split(/\n(?=(?:export|const|let|function|async|class|interface|type)\b)/)
    const imports = [...head.matchAll(/^import\s(?!type\b)[^']*'([^']+)'/gm)].map(([, path]) => path)
    const foreign = imports.filter((path) => /^(node:|sharp$|qrcode$|node-datachannel)|\/(node|sandbox)\//.test(path))
    if (/\bBuffer\b/.test(text)) foreign.push('Buffer')
    return foreign.map(
      (name) => `packages/computer/src/${file}: "${name}" is of Node alone; let it come in with the machine`,
    )
  })
}

/** A twin that lacks a function or gives it another form fails in the browser alone, where no type check looks. */
async function twinsThatDiffer() {
  const pairs = sources.flatMap((file) => {
    const twin = /^(.+)\.(web|node)\.tsx?$/.exec(file)
    const device = twin && sources.find((other) => other === `${twin[1]}.ts` || other === `${twin[1]}.tsx`)
    return device ? [[device, file]] : []
  })
  const folder = mkdtempSync(join(root, 'node_modules/.twins-'))
  const moduleOf = (file) => `typeof import('${join(src, file.replace(/\.tsx?$/, ''))}')`
  try {
    const lines = pairs.map(
      ([device, twin], at) => `export const _${at}: ${moduleOf(device)} = {} as ${moduleOf(twin)}`,
    )
    writeFileSync(join(folder, 'twins.ts'), lines.join('\n'))
    const config = {
      extends: join(root, 'tsconfig.json'),
      compilerOptions: { paths: { '@/*': [join(src, '*')] } },
      files: ['twins.ts'],
    }
    writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify(config))
    const { output } = await run('tsc', ['-p', folder, '--pretty', 'false'])
    return [...output.matchAll(/twins\.ts\((\d+),\d+\): error \w+: ([\s\S]*?)(?=\n\S|$)/g)].map(([, line, text]) => {
      const [device, twin] = pairs[line - 1]
      return `${twin} differs from ${device}: ${text.trim().split('\n').at(-1).trim()}`
    })
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

await main(async () => {
  const findings = [
    ...featuresOutOfOrder(),
    ...pathsOutOfTheirFolder(),
    ...catalogueInTheApp(),
    ...nodeInTheComputer(),
    ...(await twinsThatDiffer()),
  ]
  for (const finding of findings) console.log(finding)
  if (findings.length > 0) process.exitCode = 1
})

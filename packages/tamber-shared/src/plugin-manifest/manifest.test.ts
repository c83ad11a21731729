/*
 * Exercises the manifest validator together with the host, path, version and page-permission
 * helpers beside it. Most refusals start from one valid base manifest with a fragment laid over
 * it, while the helper tests call the functions directly with hand-picked inputs. The sandbox test
 * reads manifests from disk, so it depends on where this folder lies in the repository.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isHostCovered, isValidWispNetworkHostPattern } from './host-patterns.ts'
import { validateStoredWispManifest, validateWispManifest } from './manifest.ts'
import { isSafeWispRelativePath } from './package-paths.ts'
import { compareZephynVersions, supportsZephynVersion } from './product-version.ts'
import { pluginUiPermissionsExpand } from './tool-ui.ts'

const BASE = { schemaVersion: 3, minZephynVersion: '1.0.0', id: 'pump', name: 'Pump', version: '1.0.0' }
/**
 * Null stands for acceptance, so a row that stops being refused fails its text match. The merge is
 * shallow: a fragment replaces a whole top-level field.
 */
const reasonOf = (more: object) => {
  const found = validateWispManifest({ ...BASE, ...more })
  return found.ok ? null : found.reason
}

test('the plugins of the sandbox pass', () => {
  // Three folders up is `packages`, so this is `packages/sandbox/plugins`. Every entry there must
  // be a folder with a manifest.json, or the read throws.
  const root = join(import.meta.dirname, '../../../sandbox/plugins')
  for (const name of readdirSync(root))
    expect(validateWispManifest(JSON.parse(readFileSync(join(root, name, 'manifest.json'), 'utf8')))).toMatchObject({
      ok: true,
    })
})

// Validation stops at the first fault, so each fragment has to pass all checks that run before the
// one it aims at.
test.each([
  [{ slots: [] }, 'schemaVersion 3 不再支持 slots'],
  [{ schemaVersion: '3' }, '得到 "3"'],
  [{ liveScreen: false }, 'liveScreen 出现时必须是 true'],
  [{ liveScreen: true }, 'liveScreen: true 需要同时声明 node'],
  [{ locales: { fr: 'l/fr.json' } }, '必须提供 en'],
  [{ locales: { en: 'L/X.json', ja: 'l/x.json' } }, '含重复路径 "l/x.json"'],
  [
    { locales: { en: 'skills.json' }, skill: { items: [{ dir: 'skills.json/x', name: 'x', description: 'x' }] } },
    '冲突',
  ],
  [{ agent: { background: false } }, '六项加档'],
  [{ agent: { delegation: true, tasks: true } }, 'agent.delegation requires'],
  [{ zephyn: { oneshotModel: 'a/b' } }, '不能是空对象'],
  [{ setup: { requires: [{ anyOf: ['secret:'] }] } }, '形态不对'],
  [{ subscribe: { hooks: ['will-start-task'] } }, 'launch: "resident"'],
  [
    {
      network: {
        hosts: ['*.a.example'],
        secrets: [{ key: 'k', source: 'oauth', oauth: { tokenUrl: 'https://b.example/' } }],
      },
    },
    '白名单',
  ],
])('%j is refused, and its author told why', (more, reason) => {
  expect(reasonOf(more)).toContain(reason)
})

test('a stored plugin whose pages break a newer rule loads without them', () => {
  // The strict run refuses the page section. The stored run tries again without it and then puts
  // the same section back.
  const manifest = { ...BASE, mcpApps: { ui: { resources: [], tools: {} } } }
  expect(validateWispManifest(manifest).ok).toBe(false)
  expect(validateStoredWispManifest(manifest)).toMatchObject({ ok: true, manifest: { mcpApps: manifest.mcpApps } })
})

test('versions keep their order, and a plugin loads from its minimum on', () => {
  const rising = [
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0',
    '9.9.9',
    '10.0.0',
  ]
  // After `slice(1)` the index starts at 0 again, so `rising[at]` is the direct neighbour before
  // `version`.
  for (const [at, version] of rising.slice(1).entries()) expect(compareZephynVersions(rising[at], version)).toBe(-1)
  expect(['01.0.0', '1.0.0-01', 'v1.2.3', '1.2'].map((odd) => compareZephynVersions(odd, '1.0.0'))).toEqual([
    null,
    null,
    null,
    null,
  ])
  // A 0.0.0 prerelease loads even what asks for 99.0.0, whereas 1.2.3-beta still lies before
  // 1.2.3.
  expect([supportsZephynVersion('0.0.0-dev.3', '99.0.0'), supportsZephynVersion('1.2.3-beta', '1.2.3')]).toEqual([
    true,
    false,
  ])
})

test('hosts and paths mean one thing on every computer', () => {
  expect(['*.b.c', 'a.b.c', '*.c', 'local', '10.0.0.1'].map(isValidWispNetworkHostPattern)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
  expect(['x.a.b.c', 'b.c'].map((host) => isHostCovered(host, ['*.b.c']))).toEqual([true, false])
  // `Aux.txt` is a device name despite its capital and ending; `com0` passes because only com1 to
  // com9 are devices.
  expect(['a/b.json', '.env', 'x/../y', 'Aux.txt', 'com0', 'a//b'].map(isSafeWispRelativePath)).toEqual([
    true,
    false,
    false,
    false,
    true,
    false,
  ])
})

test('an update that wants the microphone reaches further; a renamed page does not', () => {
  const withPage = (page: object) => ({
    ...BASE,
    mcpApps: { ui: { resources: [{ uri: 'ui://a', file: 'a.html', ...page }], tools: {} } },
  })
  const before = withPage({})
  // The address changes but the file stays a.html, so the new page is paired with the old one by
  // file.
  expect(pluginUiPermissionsExpand(before, withPage({ uri: 'ui://b' }))).toBe(false)
  expect(pluginUiPermissionsExpand(before, withPage({ permissions: { microphone: {} } }))).toBe(true)
})

/*
 * Checks how a setup snapshot is read: another version throws, while a bad entry in a valid
 * snapshot is dropped and its neighbours stay. The parse helper supplies version 1, which a test
 * can override through its fields. Tables cover the combinations of plugin fields and the forms of
 * Git addresses.
 */
import { expect, test } from 'vitest'
import { isPortableGitUrl, parseSetupSnapshot } from './setup-snapshot.ts'

const parse = (fields: object) => parseSetupSnapshot({ version: 1, ...fields })

test('an empty snapshot reads as nothing, one of another version not at all', () => {
  expect(parse({})).toMatchObject({ settings: [], rendererPrefs: null, transfer: 0, access: { keepAwake: false } })
  expect(() => parse({ version: 2 })).toThrow('SETUP_SNAPSHOT_INVALID')
})

test('invalid entries are skipped and do not use up the limit', () => {
  const groups = Array.from({ length: 65 }, (_, at) => ({ id: `g${at}`, values: { at } }))
  // Two invalid entries come before 65 valid ones. With room for 64 the result runs from g0 to
  // g63; if skipped entries counted, it would end at g61.
  const { settings } = parse({ settings: [{ id: '!', values: {} }, { id: 'x', values: { n: Number.NaN } }, ...groups] })
  expect([settings.length, settings[0]?.id, settings.at(-1)?.id]).toEqual([64, 'g0', 'g63'])
})

/**
 * The rows spread this valid plugin and change a field or two. Its null namespace is an explicit
 * value, which is not the same as leaving the member out.
 */
const plugin = { wispId: 'p', namespace: null, pluginId: 'p@m', source: 'market' }
test.each([
  ['a market plugin', plugin, 1],
  ['a market plugin without its id there', { ...plugin, pluginId: null }, 0],
  ['a plugin that leaves the namespace out', { ...plugin, namespace: undefined }, 0],
  ['a manual plugin', { ...plugin, pluginId: null, source: 'manual' }, 1],
  ['a built-in plugin with a market id', { ...plugin, source: 'builtin' }, 0],
  ['a plugin installed by default, either way', { ...plugin, source: 'default-install' }, 1],
])('%s', (_, entry, kept) => {
  expect(parse({ plugins: [entry] }).plugins).toHaveLength(kept)
})

test('a provider whose configuration names another one, or nests too deep, is skipped', () => {
  const provider = { id: 'a', auth: 'apiKey', config: { id: 'a' } }
  let deep: object = {}
  // Each pass wraps the object once more, so 17 levels lie inside the configuration.
  for (let level = 0; level < 17; level++) deep = { deep }
  const others = [
    { ...provider, config: { id: 'b' } },
    { ...provider, config: { id: 'a', deep } },
  ]
  // The valid provider comes last and has no name, so its id `a` is expected as the name.
  expect(parse({ providers: [...others, provider] }).providers).toEqual([{ ...provider, name: 'a' }])
})

test.each([
  ['git@host.example:team/repo.git', true],
  ['https://host.example/repo.git', true],
  ['ssh://git@host.example/repo.git', true],
  ['https://bob@host.example/repo.git', false],
  ['ssh://git:pw@host.example/repo.git', false],
  ['http://host.example/repo.git', false],
  ['file:///etc', false],
])('%s can be fetched elsewhere: %s', (url, isPortable) => {
  expect(isPortableGitUrl(url)).toBe(isPortable)
})

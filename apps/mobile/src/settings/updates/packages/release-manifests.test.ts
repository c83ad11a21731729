/*
 * Pins down how versions compare, when a release counts as an update or a forced one, and which
 * announcements are refused. Two paths are covered: the update service's release, where a wrong
 * field gives null, and the Android manifest, where it throws. The cases start from a valid object
 * and change only what they are about.
 */
import { expect, test } from 'vitest'
import { evaluateBundleUpdate, evaluateQuenmarAndroidRelease, parseLatestRelease } from './release-manifests'
import { compareVersions } from './versions'

// Missing parts count as 0, parts compare as numbers so that 10 is above 9, and an unreadable
// version ranks like 0.
test.each([
  ['1.2', '1.2.0', 0],
  ['1.10', '1.9', 1],
  ['2', '10', -1],
  ['3-beta', '0', 0],
] as const)('%s beside %s', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order)
})

/**
 * The runtime 'r2' decides most cases: a running 'r2' can take the new scripts without a new
 * package.
 */
const release = { version: '1.5.0', runtimeVersion: 'r2', installUrl: 'https://updates.example/a.apk' }
test.each([
  ['other scripts', {}, '1.4.0', 'r1', { needsUpdate: true, forced: false }],
  ['scripts that run here too', {}, '1.4.0', 'r2', { needsUpdate: false }],
  ['the version that runs', {}, '1.5.0', 'r1', { needsUpdate: false }],
  ['a version that may not be used any longer', { minVersion: '1.5.0' }, '1.4.9', 'r2', { forced: true }],
  ['a minimum that it does not reach itself', { minVersion: '1.6.0' }, '1.4.0', 'r2', { needsUpdate: false }],
  ['a running version that is none', {}, '1.4.0-beta', 'r1', { needsUpdate: false }],
])('a release with %s', (_what, change, currentVersion, currentRuntimeVersion, answer) => {
  const latest = { ...release, ...change }
  expect(evaluateBundleUpdate({ currentRuntimeVersion, currentVersion, latest })).toMatchObject(answer)
})

test('one wrong field drops the whole release', () => {
  // A blank minimum counts as none, whereas '1.x' below is a wrong one and drops the release.
  expect(parseLatestRelease({ ...release, minVersion: ' ' })).toEqual({ ...release, buildNumber: '', itmsUrl: '' })
  for (const wrong of [{ minVersion: '1.x' }, { installUrl: ' ' }, { version: 15 }, { runtimeVersion: '' }])
    expect(parseLatestRelease({ ...release, ...wrong })).toBeNull()
})

const HOME = 'https://updates.example/mobile/android/release.json'
/**
 * The manifest offers build 5 of the same version, so only the build number makes it an update.
 */
const app = { version: '1.4.0', buildNumber: '4', appId: 'com.zq.zirarivo' }
const manifest = {
  ...{ schemaVersion: 1, platform: 'android', channel: 'release', appId: app.appId, version: '1.4.0', buildNumber: 5 },
  ...{ installUrl: 'https://updates.example/mobile/android/app-5.apk', sha256: 'AB'.repeat(32), size: 10 },
}

test('a higher build of the same version is an update, an older version never is', () => {
  const { needsUpdate, forced, target } = evaluateQuenmarAndroidRelease(manifest, app, HOME)
  // The digest is announced in capitals and handed on in small letters.
  expect([needsUpdate, forced, target?.verification?.sha256]).toEqual([true, false, 'ab'.repeat(32)])
  const older = { ...manifest, version: '1.3.9', buildNumber: 9 }
  expect(evaluateQuenmarAndroidRelease(older, app, HOME).needsUpdate).toBe(false)
  expect(evaluateQuenmarAndroidRelease({ ...manifest, buildNumber: 4 }, app, HOME).needsUpdate).toBe(false)
})

test.each([
  [{ version: '1.02.0' }, 'metadata'],
  [{ appId: 'com.other' }, 'metadata'],
  [{ size: 2_147_483_648 }, 'metadata'],
  [{ sha256: 'ab' }, 'metadata'],
  [{ installUrl: 'https://elsewhere.example/mobile/android/app.apk' }, 'APK URL'],
  [{ installUrl: 'https://updates.example/mobile/android/../app.apk' }, 'APK URL'],
  [{ installUrl: 'https://updates.example/mobile/android/app.apk?x' }, 'APK URL'],
])('an announcement with %o is refused', (change, reason) => {
  // The size is one above the limit, '1.02.0' has a leading zero, and the path with '..' resolves
  // to /mobile/app.apk, outside the folder.
  expect(() => evaluateQuenmarAndroidRelease({ ...manifest, ...change }, app, HOME)).toThrow(reason)
})

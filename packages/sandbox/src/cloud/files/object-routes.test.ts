/*
 * Runs one object through its whole life against a running sandbox: signed upload, signed
 * download, ranges and deletion. The steps build on each other, since the key and addresses from
 * the first calls are used down to the end. In between it tries changed addresses and a second
 * account, and checks that neither gets at the object.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestSandbox, type TestSandbox } from '../../testing/test-sandbox.ts'

let sandbox: TestSandbox
beforeAll(async () => {
  sandbox = await startTestSandbox()
})
afterAll(() => sandbox.close())

test('an object goes up and comes down by signed addresses, and only its own account signs them', async () => {
  const { accessToken: token } = await sandbox.signIn('ada@example.com')
  const put = await sandbox.call('POST', '/api/device-link/media/presign-put', {
    token,
    body: { size: 10, contentType: 'text/plain', ext: 'txt' },
  })
  const { putUrl, key } = put.body
  const upload = (url: string, body: string) =>
    fetch(url, { method: 'PUT', body, headers: { 'content-type': 'text/plain' } })
  // The body has 21 bytes and 10 were announced. The address survives this refusal: the third
  // upload uses it again and succeeds.
  expect(await (await upload(putUrl, 'longer than announced')).text()).toContain('<Code>EntityTooLarge</Code>')
  // The size is part of the signed text, so editing it breaks the signature. The body has exactly
  // 10 bytes, so its length cannot be the reason for the 403.
  expect((await upload(putUrl.replace('size=10', 'size=99'), '0123456789')).status).toBe(403)
  expect((await upload(putUrl, '0123456789')).status).toBe(200)

  const presign = (as: string) =>
    sandbox.call('POST', '/api/device-link/media/presign-get', { token: as, body: { key } })
  const { getUrl } = (await presign(token)).body
  expect(await (await fetch(getUrl)).text()).toBe('0123456789')
  // From offset 4 to the end of 10 bytes: offsets 4 to 9, six bytes.
  const part = await fetch(getUrl, { headers: { range: 'bytes=4-' } })
  expect([part.status, await part.text(), part.headers.get('content-range')]).toEqual([206, '456789', 'bytes 4-9/10'])
  // The last offset is 9, so a range from 10 on holds nothing.
  expect((await fetch(getUrl, { headers: { range: 'bytes=10-' } })).status).toBe(416)
  // The method is signed too, so an address for reading cannot be used to write.
  expect((await upload(getUrl, 'changed')).status).toBe(403)

  const stranger = await sandbox.signIn('captcha@example.com')
  expect((await presign(stranger.accessToken)).status).toBe(404)
  // This call answers as if it had worked; that the object is still there shows in the fetch
  // below.
  await sandbox.call('DELETE', '/api/device-link/media', { token: stranger.accessToken, body: { key } })
  expect((await fetch(getUrl)).status).toBe(200)
  await sandbox.call('DELETE', '/api/device-link/media', { token, body: { key } })
  // The address is still properly signed here; the 404 comes from the missing object.
  expect((await fetch(getUrl)).status).toBe(404)
})

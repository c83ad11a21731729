/*
 * Runs device requests against a joined test network, with the relay played by the `plain`
 * callback. The second test goes from listing through renaming to removal on one network, so its
 * order matters: the last list expects the computer to be gone.
 */
import { expect, test } from 'vitest'
import { ApiError } from '@/auth/api-fetch'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { joinNetwork } from '@/device-link/provider/testing/join-network'
import { mobileSkeinDeviceRequest } from './device-requests'

const PATH = '/api/device-link/devices'

test('asked while the app starts, it waits until it is known what may go out in the clear', async () => {
  const request = { baseUrl: DEVICE_LINK_API_BASE_URL, assertCurrent() {} }
  const phone = { deviceId: 'phone', deviceName: 'Phone', getAccessToken: async () => null }
  // No network has been joined, so the request is left to the caller, and `plain` isn't called.
  expect(await mobileSkeinDeviceRequest(PATH, request, phone, async () => null)).toEqual({ handled: false })
})

test('computers are listed, renamed and removed through their network, and through the relay where it knows them too', async () => {
  const { baseUrl, computer, enrollment } = await joinNetwork({ onlyEncrypted: false })
  const ask = async (path: string, plain: () => Promise<unknown>, options: { method?: string; body?: object } = {}) => {
    const request = { baseUrl, assertCurrent() {}, ...options }
    const answer = await mobileSkeinDeviceRequest(path, request, enrollment, plain)
    return answer.handled ? answer.value : 'unhandled'
  }
  const away = (status: number, code: string) => async () => {
    throw new ApiError(code, status, code)
  }
  const phone = { deviceId: enrollment.deviceId, isSelf: true }
  const desk = { deviceId: computer, name: 'Desk', online: true, isSelf: false }
  // The relay is away with a 503, so the network's list stands alone.
  expect(await ask(PATH, away(503, 'AWAY'))).toMatchObject({ devices: [desk, phone] })
  const known = { deviceId: computer, online: false, deviceInfo: { memoryGb: 8 } }
  const other = { deviceId: 'only-the-relay', online: true }
  // Both know the computer: the network's name and online state win, the relay's `deviceInfo`
  // stays. The order is the relay's two devices, then the phone, which only the network knows.
  const { devices } = (await ask(PATH, async () => ({ devices: [known, other] }))) as { devices: object[] }
  expect(devices).toMatchObject([{ ...desk, deviceInfo: { memoryGb: 8 } }, other, phone])
  // A 401 is a refusal, not an absence, so the network's list may not stand in for it.
  await expect(ask(PATH, away(401, 'UNAUTHORIZED'))).rejects.toThrow('UNAUTHORIZED')
  // The query keeps the path from matching, so the failing `plain` is never called.
  expect(await ask(`${PATH}?all`, away(500, ''))).toBe('unhandled')

  const renamed = { method: 'PATCH', body: { name: 'Laptop' } }
  expect(await ask(`${PATH}/${computer}`, async () => null, renamed)).toEqual({ deviceId: computer, name: 'Laptop' })
  // The network doesn't list this device, so the relay alone decides.
  expect(await ask(`${PATH}/only-the-relay`, async () => 'the relay’s answer', renamed)).toBe('the relay’s answer')
  // Without a method the request counts as GET, which isn't offered for a single device.
  await expect(ask(`${PATH}/${computer}`, async () => null)).rejects.toThrow('SKEIN_UNSUPPORTED_DEVICE_REQUEST')
  // The relay no longer knowing the device is as good as its having removed it.
  const removal = ask(`${PATH}/${computer}`, away(404, 'NOT_FOUND'), { method: 'DELETE' })
  expect(await removal).toEqual({ deviceId: computer, deleted: true })
  expect(await ask(PATH, away(503, 'AWAY'))).toMatchObject({ devices: [phone] })
})

import { DeviceIdSet } from './presence/device-id-set'

/** Computers that took this phone's access away. Each mark has a token of its own, so that an older success cannot lift it. */
class RevokedDevices extends DeviceIdSet {
  private readonly tokens = new Map<string, object>()

  markRevoked = (deviceId: string): void => {
    if (!deviceId) return
    this.tokens.set(deviceId, {})
    this.add(deviceId)
  }
  clearRevoked = (deviceId: string): void => {
    this.tokens.delete(deviceId)
    this.delete(deviceId)
  }
  getRevocationToken = (deviceId: string): object | undefined => this.tokens.get(deviceId)

  override clearAll(): void {
    this.tokens.clear()
    super.clearAll()
  }
}

export const revokedDevicesStore = new RevokedDevices()

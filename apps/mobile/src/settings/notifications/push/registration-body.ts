export type PushAppVariant = 'cn' | 'global'

export interface PushTokenRegistrationBody {
  token: string
  platform: 'android' | 'ios'
  provider: 'fcm' | 'aliyun' | 'apns'
  appVariant: PushAppVariant
  apnsEnv?: 'prod' | 'sandbox'
}

interface BodyInput {
  token: string
  region: string
  /** How an installed iOS app is signed; Apple keeps two push services apart by it. */
  apnsEnvironment?: string | null
  platform?: 'android' | 'ios'
  androidProvider?: 'fcm' | 'aliyun'
}

export const resolvePushAppVariant = (region: string): PushAppVariant => (region === 'global' ? 'global' : 'cn')

/** What the cloud must know to reach this device; null without a token. */
export function buildPushTokenRegistrationBody(input: BodyInput): PushTokenRegistrationBody | null {
  const { platform = 'ios', apnsEnvironment, androidProvider = 'fcm' } = input
  const token = input.token.trim()
  if (!token) return null
  const appVariant = resolvePushAppVariant(input.region)
  if (platform === 'android') return { token, platform, provider: androidProvider, appVariant }
  if (apnsEnvironment !== 'development' && apnsEnvironment !== 'production')
    throw new Error('Cannot register push token: unknown APNs signing environment')
  const apnsEnv = apnsEnvironment === 'production' ? 'prod' : 'sandbox'
  return { token, platform, provider: 'apns', appVariant, apnsEnv }
}

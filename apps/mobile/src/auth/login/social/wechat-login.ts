/*
 * Thin access to the native WeChat module, which is looked up anew for each call. A missing module
 * surfaces as a coded error when a function is used, not when this code is imported.
 */
import { CodedError } from '@/lib/coded-error'
import { findNativeModule } from '@/platform/device/native-module'

interface WechatLoginModule {
  isWechatInstalled(): Promise<boolean>
  requestWechatAuthCode(request: WechatAuthRequest): Promise<{ code: string }>
  cancelWechatAuthRequest(): Promise<void>
}
export interface WechatAuthRequest {
  appId: string
  universalLink: string
  scope: string
  state: string
}

function native(): WechatLoginModule {
  const wechat = findNativeModule<WechatLoginModule>('ZqtWechatLogin')
  if (!wechat) throw new CodedError('SOCIAL_PROVIDER_UNAVAILABLE')
  return wechat
}

/**
 * Being async, these wrappers turn the throw of native() into a rejection, so a caller's catch on
 * the promise also handles a missing module.
 */
export const isWechatInstalled = async (): Promise<boolean> => native().isWechatInstalled()

/** Rejects with "ERR_WECHAT_CANCELLED" when the user declines in WeChat. */
export const requestWechatAuthCode = async (request: WechatAuthRequest): Promise<{ code: string }> =>
  native().requestWechatAuthCode(request)

export const cancelWechatAuthRequest = async (): Promise<void> => native().cancelWechatAuthRequest()

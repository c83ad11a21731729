import { DISPLAY_BRAND_NAME } from '@/theme/brand'

/** The name under which computers and the peer network list this phone. */
export function buildMobileDeviceName({
  constantsDeviceName,
  platform,
}: {
  constantsDeviceName?: string | null
  platform: string
}): string {
  return constantsDeviceName?.trim() || `${DISPLAY_BRAND_NAME} ${platform}`
}

const TOKEN_PLAN_HOSTS = ['cn', 'ams', 'sgp'].map((region) => `token-plan-${region}.xiaomimimo.com`)

/** Region words in Simplified Chinese, Traditional Chinese and elsewhere; null names the API. */
const REGIONS = new Map<string, [string, string, string] | null>([
  ['xiaomi-mimo-token-plan-cn', ['中国大陆', '中國大陸', 'Mainland China']],
  ['xiaomi-token-plan-cn', ['中国大陆', '中國大陸', 'Mainland China']],
  ['xiaomi-token-plan-ams', ['阿姆斯特丹', '阿姆斯特丹', 'Amsterdam']],
  ['xiaomi-token-plan-sgp', ['新加坡', '新加坡', 'Singapore']],
  ['xiaomi-mimo-api-cn', null],
  ['xiaomi', null],
])

export function mimoPresetName(presetId: string, locale: string): string | undefined {
  const region = REGIONS.get(presetId)
  if (region === undefined) return undefined
  const isChinese = locale.startsWith('zh')
  const isTraditional = locale === 'zh-tw' || locale.startsWith('zh-hant')
  const brand = isChinese ? '小米 MiMo' : 'Xiaomi MiMo'
  return region ? `${brand} Token Plan (${region[isTraditional ? 1 : isChinese ? 0 : 2]})` : `${brand} API`
}

export function isMimoTokenPlanUrl(value: unknown): boolean {
  const url = typeof value === 'string' && URL.canParse(value) ? new URL(value) : null
  return url?.protocol === 'https:' && url.port === '' && TOKEN_PLAN_HOSTS.includes(url.hostname)
}

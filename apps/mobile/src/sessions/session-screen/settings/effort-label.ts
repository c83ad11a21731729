import type { MobileModelOption } from '@/device-link/provider/catalogs/agent-capabilities'

const KNOWN = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']

/** How hard a model thinks, in words; the model's own word where the phone has none. */
export function effortLabel(
  t: (key: string) => string,
  effort: string,
  model?: Pick<MobileModelOption, 'effortDisplayNames'>,
): string {
  return KNOWN.includes(effort) ? t(`session.effort.${effort}`) : (model?.effortDisplayNames[effort] ?? effort)
}

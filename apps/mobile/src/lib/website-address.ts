import { parseUrl } from './parse-url'

/** Whether a page of somebody else may lead there: a plain web address, which names no user that could pass for its host. */
export function allowWebsiteNavigation(address: string): boolean {
  if (!/^https?:\/\//i.test(address) || /[\s\\]/.test(address)) return false
  const url = parseUrl(address)
  return url !== null && !url.username && !url.password
}

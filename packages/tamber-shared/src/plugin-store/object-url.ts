/*
 * Accepts an object's address as https, or as plain http on a loopback host when the options name
 * that very origin. The development case is tried first, and whatever fails it goes to httpsUrl,
 * which raises the fault.
 */
import { httpsUrl, string } from './protocol-readers.ts'

export interface PluginObjectUrlOptions {
  /** A store under development hands out its objects from this address of the same machine. */
  developmentObjectOrigin?: string
}
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

export function isDevelopmentUrl(url: URL, path: string, { developmentObjectOrigin }: PluginObjectUrlOptions): boolean {
  const origin = developmentObjectOrigin === undefined ? null : URL.parse(developmentObjectOrigin)
  return (
    origin?.origin === developmentObjectOrigin &&
    url.protocol === 'http:' &&
    url.origin === developmentObjectOrigin &&
    LOOPBACK_HOSTS.includes(url.hostname) &&
    url.pathname === path
  )
}

export function parsePluginObjectUrl(value: unknown, path: string, options: PluginObjectUrlOptions = {}): string {
  const text = string(value, path, 8192)
  const url = URL.parse(text)
  const isPlain = url && !url.username && !url.password && !url.hash
  return isPlain && isDevelopmentUrl(url, '/dev-local/object', options) ? text : httpsUrl(value, path)
}
